/** It stores the folder of a session's copy as it is, and would look for the decoded one at the copy's first prompt. */
export const canCopySessionsIn = (folder: string): boolean => !isDecodable(folder);

/** A lone "%" stays as it is. */
export function isDecodable(text: string): boolean {
  try {
    return decodeURIComponent(text) !== text;
  } catch {
    return false;
  }
}
