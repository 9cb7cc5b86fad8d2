import path from "node:path";

/** The last component of a name that came from outside; empty when that is no name. It never leads elsewhere. */
export function safeAttachmentName(name: string): string {
  const base = path.posix.basename(name.replaceAll("\\", "/"));
  return base === "." || base === ".." ? "" : base;
}

export function withExtension(name: string, extension: string): string {
  return path.extname(name) ? name : name + extension;
}

/** The name itself, then "report-1.pdf", "report-2.pdf" and so on. */
export function* numberedNames(name: string, extension: string): Generator<string> {
  yield name;
  const base = extension && name.endsWith(extension) ? name.slice(0, -extension.length) : name;
  for (let number = 1; ; number += 1) yield `${base}-${number}${extension}`;
}
