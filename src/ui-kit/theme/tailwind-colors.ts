import plugin from 'tailwindcss/plugin';
import { NAMED_COLORS } from './named-colors';

const variables = Object.entries(NAMED_COLORS).map(([name, value]) => [`--color-${name}`, value]);

/** Makes the classes `bg-title`, `text-subtext`, `border-line` … of the named colours, and the variables `--color-title` … */
export default plugin(({ addBase }) => addBase({ ':root': Object.fromEntries(variables) }), {
  theme: { extend: { colors: NAMED_COLORS } },
});
