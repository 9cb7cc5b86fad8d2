/**
 * The URL schemes that the application may serve. They are named here and not by their handlers, because the
 * page's content policy and the browser's rules stand before the application has built its handlers.
 */
export const MEDIA_SCHEMES = ["app-blob", "app-file"] as const;

/** Where the page's server answers for them. */
export const MEDIA_PATH = "/shell/media";

export function isMediaAddress(url: string): boolean {
  return MEDIA_SCHEMES.some((scheme) => url.toLowerCase().startsWith(`${scheme}:`));
}

/** The path on the page's server under which the bytes of such an address can be had. */
export function mediaPath(url: string): string {
  return `${MEDIA_PATH}?url=${encodeURIComponent(url)}`;
}
