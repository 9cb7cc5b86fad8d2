/** A handler whose errors are only logged: the engine would fail the tool call, or the whole request, for them. */
export function failOpen<Args extends unknown[]>(
  handler: (...args: Args) => unknown,
): (...args: Args) => Promise<void> {
  return async (...args) => {
    try {
      await handler(...args);
    } catch (error) {
      console.warn("[tovix] a plug-in failed open:", error);
    }
  };
}
