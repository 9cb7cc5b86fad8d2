/**
 * Types the plugin's one export used here, for Turndown's use method.
 */
declare module "turndown-plugin-gfm" {
  export const gfm: import("turndown").Plugin;
}
