/**
 * A path as an answer may mean it that writes it like a web address: "My%20Folder" for "My Folder". Null where that
 * makes no difference.
 */
export function withoutPercentCodes(path: string): string | null {
  try {
    const decoded = decodeURIComponent(path);
    return decoded === path ? null : decoded;
  } catch {
    return null;
  }
}
