import { savedLanguage } from './locale-choice';

const AT_HAND = 'PACKED_APP_LANGUAGE';

/** The chosen language where no request router reads it. It is kept at hand, since slow phones take long to open a database. */
export const packedLanguage = {
  async read(): Promise<string> {
    const known = localStorage.getItem(AT_HAND);
    if (known !== null) return known;
    const tag = (await savedLanguage.read()) ?? '';
    localStorage.setItem(AT_HAND, tag);
    return tag;
  },
  async write(tag: string): Promise<void> {
    await savedLanguage.write(tag);
    localStorage.setItem(AT_HAND, tag);
  },
};
