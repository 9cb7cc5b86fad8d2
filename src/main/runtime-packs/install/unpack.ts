import { createReadStream, createWriteStream } from "node:fs";
import { copyFile, mkdir, open, realpath, symlink } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { extract } from "tar-stream";
import { isFolderOrInside, withZipArchive, type ZipArchive } from "../../base/index.ts";

const MAX_ZIP_ENTRIES = 500_000;

type ArchiveEntry = { readonly name: string } & (
  | { readonly kind: "folder" }
  | { readonly kind: "file"; readonly isExecutable: boolean; readonly content: AsyncIterable<unknown> }
  /** The target of a "link" counts from the link's folder, that of a "copy" from the archive's top. */
  | { readonly kind: "link" | "copy"; readonly target: string }
);

/**
 * Unpacks into a new folder and answers the archive's format. Throws for an entry or a link that leaves the folder;
 * the caller then removes what was written.
 */
export async function unpackArchive(archive: string, folder: string): Promise<"zip" | "tar.gz"> {
  if (await isGzip(archive)) {
    await writeEntries(tarEntries(archive), folder);
    return "tar.gz";
  }
  await withZipArchive(archive, MAX_ZIP_ENTRIES, (files, folders) =>
    writeEntries(zipEntries(files, folders), folder),
  );
  return "zip";
}

async function writeEntries(entries: AsyncIterable<ArchiveEntry>, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const root = await realpath(folder);
  const inside = (place: string) => {
    if (!isFolderOrInside(root, place)) throw new Error(`${place} lies outside the pack.`);
    return place;
  };
  const links: [target: string, place: string][] = [];
  for await (const entry of entries) {
    const place = inside(path.resolve(root, entry.name));
    await mkdir(entry.kind === "folder" ? place : path.dirname(place), { recursive: true });
    if (entry.kind === "file")
      await pipeline(entry.content, createWriteStream(place, { mode: entry.isExecutable ? 0o755 : 0o644 }));
    else if (entry.kind === "copy") await copyFile(inside(path.resolve(root, entry.target)), place);
    else if (entry.kind === "link") links.push([entry.target, place]);
  }
  // Last, so that nothing is written through one. Each link's folder is a real one by now.
  for (const [target, place] of links) {
    inside(path.resolve(path.dirname(place), target));
    await symlink(target, place);
  }
  // Links that each stay inside may lead out together. One that leads nowhere does no harm.
  for (const [, place] of links) inside(await realpath(place).catch(() => root));
}

async function isGzip(archive: string): Promise<boolean> {
  const file = await open(archive);
  const { buffer } = await file.read(Buffer.alloc(2)).finally(() => file.close());
  return buffer.toString("hex") === "1f8b";
}

async function* zipEntries(files: ZipArchive, folders: readonly string[]): AsyncGenerator<ArchiveEntry> {
  for (const name of folders) yield { name, kind: "folder" };
  for (const [name, entry] of files)
    yield entry.isLink
      ? { name, kind: "link", target: String(await entry.read()) }
      : { name, kind: "file", isExecutable: entry.isExecutable, content: entry.pieces() };
}

async function* tarEntries(archive: string): AsyncGenerator<ArchiveEntry> {
  const tar = extract();
  pipeline(createReadStream(archive), createGunzip(), tar).catch((error) => tar.destroy(error));
  for await (const content of tar) {
    const { name, type, mode = 0, linkname } = content.header;
    if (type === "file") yield { name, kind: "file", isExecutable: (mode & 0o100) !== 0, content };
    if (type === "directory") yield { name, kind: "folder" };
    if (type === "symlink" || type === "link")
      yield { name, kind: type === "symlink" ? "link" : "copy", target: linkname ?? "" };
    content.resume();
  }
}
