/** Dictation and paired phones have no channels yet. */
export const registerVoiceDictation = (): void => undefined;
export const registerMobilePairing = (): void => undefined;
