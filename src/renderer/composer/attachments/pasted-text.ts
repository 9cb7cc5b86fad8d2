const LARGE_PASTE_MIN_CHARS = 6000;
const LARGE_PASTE_MIN_BYTES = 12 * 1024;

export function pastedTextByteLength(text: string): number {
  return new TextEncoder().encode(text).byteLength;
}

/** Whether a pasted text is so long that it goes with the message as a file. */
export function shouldStagePastedText(text: string): boolean {
  if (!text.trim()) return false;
  return text.length >= LARGE_PASTE_MIN_CHARS || pastedTextByteLength(text) >= LARGE_PASTE_MIN_BYTES;
}

/** The bytes of its file, with the line ends that every tool expects. */
export function pastedTextToBuffer(text: string): Uint8Array {
  const lines = text.replaceAll("\r\n", "\n");
  return new TextEncoder().encode(lines.endsWith("\n") ? lines : `${lines}\n`);
}

export function buildPastedTextFileName(time = new Date()): string {
  const parts = (...values: number[]) => values.map((value) => String(value).padStart(2, "0")).join("");
  const date = parts(time.getFullYear(), time.getMonth() + 1, time.getDate());
  return `pasted-text-${date}-${parts(time.getHours(), time.getMinutes(), time.getSeconds())}.md`;
}

/** Whether every line could be the path of a file, as some programs copy files. Only the main process can tell. */
export function mayNameFiles(text: string): boolean {
  const lines = text.split(/[\r\n]+/).filter((line) => line.trim());
  return lines.length > 0 && lines.every((line) => /^\s*["']?(?:\/|\\\\|[a-z]:[\\/]|file:)/i.test(line));
}
