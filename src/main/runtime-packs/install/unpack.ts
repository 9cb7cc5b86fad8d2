import { createReadStream, createWriteStream } from "node:fs";
import { copyFile, mkdir, open, realpath, symlink } from "node:fs/promises";
import path from "node:path";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import { extract } from "tar-stream";
import { openPromise } from "yauzl";
import { isFolderOrInside } from "../../base/index.ts";

const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

type ArchiveEntry = { readonly name: string } & (
  | { readonly kind: "folder" }
  | { readonly kind: "file"; readonly mode: number; readonly content: AsyncIterable<unknown> }
  /** The target of a "link" counts from the link's folder, that of a "copy" from the archive's top. */
  | { readonly kind: "link" | "copy"; readonly target: string }
);

/**
 * Unpacks into a new folder and answers the archive's format. Throws for an entry or a link that leaves the folder;
 * the caller then removes what was written.
 */
export async function unpackArchive(archive: string, folder: string): Promise<"zip" | "tar.gz"> {
  const format = (await isGzip(archive)) ? "tar.gz" : "zip";
  await mkdir(folder, { recursive: true });
  const root = await realpath(folder);
  const inside = (place: string) => {
    if (!isFolderOrInside(root, place)) throw new Error(`${place} lies outside the pack.`);
    return place;
  };
  const links: [target: string, place: string][] = [];
  for await (const entry of format === "zip" ? zipEntries(archive) : tarEntries(archive)) {
    const place = inside(path.resolve(root, entry.name));
    await mkdir(entry.kind === "folder" ? place : path.dirname(place), { recursive: true });
    if (entry.kind === "file")
      await pipeline(entry.content, createWriteStream(place, { mode: entry.mode & 0o100 ? 0o755 : 0o644 }));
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
  return format;
}

async function isGzip(archive: string): Promise<boolean> {
  const file = await open(archive);
  const { buffer } = await file.read(Buffer.alloc(2)).finally(() => file.close());
  return buffer.toString("hex") === "1f8b";
}

async function* zipEntries(archive: string): AsyncGenerator<ArchiveEntry> {
  const zip = await openPromise(archive, { autoClose: false });
  try {
    for await (const entry of zip.eachEntry()) {
      const name = entry.fileName;
      const mode = entry.externalFileAttributes >>> 16;
      if (name.endsWith("/")) yield { name, kind: "folder" };
      else if ((mode & FILE_TYPE) === SYMBOLIC_LINK)
        yield { name, kind: "link", target: await text(await zip.openReadStreamPromise(entry)) };
      else yield { name, kind: "file", mode, content: await zip.openReadStreamPromise(entry) };
    }
  } finally {
    zip.close();
  }
}

async function* tarEntries(archive: string): AsyncGenerator<ArchiveEntry> {
  const tar = extract();
  pipeline(createReadStream(archive), createGunzip(), tar).catch((error) => tar.destroy(error));
  for await (const content of tar) {
    const { name, type, mode = 0, linkname } = content.header;
    if (type === "file") yield { name, kind: "file", mode, content };
    if (type === "directory") yield { name, kind: "folder" };
    if (type === "symlink" || type === "link")
      yield { name, kind: type === "symlink" ? "link" : "copy", target: linkname ?? "" };
    content.resume();
  }
}
