import { decodeText } from "./decode-text.ts";

export { decodeText, isPlainText, looksLikeText } from "./decode-text.ts";

/** That of the first declaration that names a known charset. A declaration is a Content-Type, or a meta tag. */
function knownCharset(declarations: readonly string[]): string | null {
  for (const declaration of declarations) {
    const charset = /charset\s*=\s*["']?([\w-]+)/i.exec(declaration)?.[1];
    try {
      // Texts that say "gb2312" or "gbk" use characters of the larger set, as browsers allow.
      if (charset) return new TextDecoder(/^gb/i.test(charset) ? "gb18030" : charset).encoding;
    } catch {
      // No decoder has that name: the next declaration counts.
    }
  }
  return null;
}

export const declaredCharset = (declarations: readonly string[]): string =>
  knownCharset(declarations) ?? "utf-8";

/** Where nothing is declared, the bytes tell. */
export function decodeAsDeclared(bytes: Uint8Array, declarations: readonly string[]): string {
  const charset = knownCharset(declarations);
  return charset ? new TextDecoder(charset).decode(bytes) : decodeText(bytes);
}
