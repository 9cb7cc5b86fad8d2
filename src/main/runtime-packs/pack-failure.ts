/** `error` is a code: one of ours, or the service's. */
export type PackFailure = { readonly ok: false; readonly error: string; readonly detail?: string };

export const packFailure = (error: string, detail?: string): PackFailure => ({
  ok: false,
  error,
  ...(detail && { detail }),
});
