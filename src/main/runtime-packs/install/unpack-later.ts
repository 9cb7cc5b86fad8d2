/** The archive libraries are loaded at the first use, which most runs never have. */
export async function unpackArchive(archive: string, folder: string) {
  return (await import("./unpack.ts")).unpackArchive(archive, folder);
}
