export { listArchive, readArchiveEntry } from "./archives.ts";
export { isBinary, readDirectoryEntriesBounded, splitTextLines } from "./bounded-reads.ts";
export { failure } from "./failure.ts";
export { type FileInspection, inspectPath } from "./inspect.ts";
export { extractPath, samplePath } from "./read-text.ts";
