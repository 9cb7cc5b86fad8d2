import path from "node:path";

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
  const base = extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
  return `${base}-${number}${extension}`;
}
