import path from "node:path";

/** What file systems allow. A Chinese character takes three. */
const MAX_NAME_BYTES = 255;

/** The last component of a name that came from outside; empty when that is no name. It never leads elsewhere. */
export function safeAttachmentName(name: string): string {
  const base = path.posix.basename(name.replaceAll("\\", "/"));
  return base === "." || base === ".." ? "" : base;
}

export function withExtension(name: string, extension: string): string {
  return path.extname(name) ? name : name + extension;
}

/** The name itself for 0, then "report-1.pdf", "report-2.pdf" and so on. */
export function numberedName(name: string, extension: string, number: number): string {
  if (number === 0) return name;
  let base = extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
  const ending = `-${number}${extension}`;
  while (base && Buffer.byteLength(base + ending) > MAX_NAME_BYTES) base = [...base].slice(0, -1).join("");
  return base + ending;
}
