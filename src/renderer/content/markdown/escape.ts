const REFERENCES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

const reference = (character: string): string => REFERENCES[character] ?? character;

export const escapeHtml = (text: string): string => text.replace(/[&<>]/g, reference);
export const escapeAttribute = (text: string): string => text.replace(/[&<>"']/g, reference);

/** A short name for a text. Two texts may share one, so it never decides what is shown. */
export function hashContent(text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return String(hash);
}
