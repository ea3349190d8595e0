const PAGE_PROTOCOLS = ['http:', 'https:', 'file:', 'chrome-extension:'];

/** Completes a relative address with that of the page or worker, or else with "file:". */
export function resolveUrl(address: string, base = pageAddress()): URL {
  return new URL(address, base);
}

function pageAddress(): string {
  const { document, location } = globalThis as Partial<typeof globalThis>;
  if (document) return document.baseURI;
  return location && PAGE_PROTOCOLS.includes(location.protocol) ? location.href : 'file:///';
}
