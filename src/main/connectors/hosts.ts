/** The host name of an address or a bare domain, in lower case. */
export function hostOf(text: string): string {
  const address = text.includes("://") ? text : `https://${text}`;
  return URL.canParse(address) ? new URL(address).hostname : text.toLowerCase().replace(/[/:].*/s, "");
}

export const isAllowedHost = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
