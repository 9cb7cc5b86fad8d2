/** The message and the fields of what `action` throws, as a plain record; null when it throws nothing. */
export function refusalOf(action: () => unknown): Record<string, unknown> | null {
  try {
    action();
    return null;
  } catch (error) {
    if (!(error instanceof Error)) throw error;
    return { ...error, message: error.message };
  }
}
