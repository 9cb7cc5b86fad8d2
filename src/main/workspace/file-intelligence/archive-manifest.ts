const SUSPICIOUS_EXPANSION_RATIO = 200;

export interface ArchiveEntry {
  readonly path: string;
  readonly kind: "directory" | "file";
  readonly size: number;
  readonly packedSize: number;
  readonly encrypted: boolean;
  readonly unsafePath: boolean;
  readonly modifiedAt?: string;
}

/** Counts and totals are over all entries, also those that `entries` leaves out. */
export interface ArchiveManifest {
  readonly entryCount: number;
  readonly fileCount: number;
  readonly directoryCount: number;
  readonly encryptedEntryCount: number;
  readonly unsafeEntryCount: number;
  readonly totalUncompressedBytes: number;
  readonly totalPackedBytes: number;
  readonly expansionRatio: number;
  readonly suspiciousExpansion: boolean;
  readonly truncated: boolean;
  readonly entries: readonly ArchiveEntry[];
  /** For a zip whose names most programs misread. */
  readonly toUnpack?: string;
}

/** A path that would lead out of the folder it is unpacked in, or that 7-Zip could take for a switch or a list file. */
export function unsafeArchiveEntryPath(entryPath: string): boolean {
  const plain = entryPath.replaceAll("\\", "/");
  return /^$|^[-@/]|^[a-z]:\/|[^ -~\u0080-\uffff]/i.test(plain) || plain.split("/").includes("..");
}

/** Reads 7-Zip's technical listing. Some compressed files hold one stream without a name: that is `streamName`. */
export function parseSevenZipList(listing: string, streamName: string): ArchiveEntry[] {
  return listing
    .replaceAll("\r\n", "\n")
    .split(/\n{2,}/)
    .map(propertiesOf)
    .filter((properties) => properties.has("Path") || properties.has("Size"))
    .map((properties) => {
      const path = (properties.get("Path") ?? streamName).replaceAll("\\", "/");
      const isFolder = properties.get("Folder") === "+" || properties.get("Attributes")?.startsWith("D");
      return {
        path,
        kind: isFolder ? "directory" : "file",
        size: bytesOf(properties.get("Size")),
        packedSize: bytesOf(properties.get("Packed Size")),
        encrypted: properties.get("Encrypted") === "+",
        unsafePath: unsafeArchiveEntryPath(path),
        modifiedAt: properties.get("Modified") || undefined,
      };
    });
}

/** Values keep their blanks: a name may end with one, and is found only with it. */
function propertiesOf(block: string): Map<string, string> {
  const properties = new Map<string, string>();
  for (const line of block.split("\n")) {
    const at = line.indexOf(" = ", 1);
    if (at > 0) properties.set(line.slice(0, at).trim(), line.slice(at + 3));
  }
  return properties;
}

const bytesOf = (text = "") => (/^\d+$/.test(text) ? Number(text) : 0);

/** `packedBytes` is for an archive that is compressed as a whole, whose entries don't tell what they take. */
export function manifestOf(
  all: readonly ArchiveEntry[],
  maxEntries: number,
  packedBytes?: number,
): ArchiveManifest {
  const files = all.filter(({ kind }) => kind === "file");
  const totalUncompressedBytes = files.reduce((sum, { size }) => sum + size, 0);
  const totalPackedBytes = packedBytes ?? files.reduce((sum, { packedSize }) => sum + packedSize, 0);
  const expansionRatio = totalPackedBytes && Number((totalUncompressedBytes / totalPackedBytes).toFixed(2));
  return {
    entryCount: all.length,
    fileCount: files.length,
    directoryCount: all.length - files.length,
    encryptedEntryCount: all.filter(({ encrypted }) => encrypted).length,
    unsafeEntryCount: all.filter(({ unsafePath }) => unsafePath).length,
    totalUncompressedBytes,
    totalPackedBytes,
    expansionRatio,
    suspiciousExpansion: expansionRatio >= SUSPICIOUS_EXPANSION_RATIO,
    truncated: all.length > maxEntries,
    entries: all.slice(0, maxEntries),
  };
}
