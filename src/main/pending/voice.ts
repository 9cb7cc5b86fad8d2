/** Dictation has no channels yet. */
export const registerVoiceDictation = (): void => undefined;
