/**
 * That of the first declaration that names a known charset, else UTF-8. A declaration is a text with
 * "charset=" in it: a Content-Type, or a meta tag.
 */
export function declaredCharset(declarations: readonly string[]): string {
  for (const declaration of declarations) {
    const charset = /charset\s*=\s*["']?([\w-]+)/i.exec(declaration)?.[1];
    try {
      // Texts that say "gb2312" or "gbk" use characters of the larger set, as browsers allow.
      if (charset) return new TextDecoder(/^gb/i.test(charset) ? "gb18030" : charset).encoding;
    } catch {
      // No decoder has that name: the next declaration counts.
    }
  }
  return "utf-8";
}

export function decodeAsDeclared(bytes: Uint8Array, declarations: readonly string[]): string {
  return new TextDecoder(declaredCharset(declarations)).decode(bytes);
}
