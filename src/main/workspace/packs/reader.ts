/*
 * Opens a pack, checks it and hands it to a callback. The file's type and size are checked before
 * the archive is opened, then the manifest is found and accepted, and only then does the callback
 * run. Refusals are thrown as PackFailure, whose code tells callers the reason. The zip belongs to
 * withPack, so a callback must finish its reading before its promise settles.
 */
import { stat } from "node:fs/promises";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { errorCode, withZipArchive, type ZipArchive } from "../../base/index.ts";
import {
  APP_KIND,
  DEFAULT_MAX_PACKAGE_BYTES,
  hidden,
  MANIFEST_ENTRY,
  MAX_ENTRIES,
  MAX_TEXT_BYTES,
  PACK_KIND,
  PACK_SCHEMA_VERSION,
  PackFailure,
  type PackLayout,
  type WorkspacePackManifest,
} from "./format.ts";

/** Other writers add an entry for each folder, and those count for nothing. */
const MAX_LISTED_ENTRIES = 3 * MAX_ENTRIES;

export interface OpenPack {
  readonly zip: ZipArchive;
  readonly manifest: WorkspacePackManifest;
  readonly layout: PackLayout;
  readonly sizeBytes: number;
}

/** The one way into a pack. The file stays open during `work`, so what was checked is what gets unpacked. */
export async function withPack<Result>(
  file: string,
  work: (pack: OpenPack) => Promise<Result>,
  maxPackageBytes = DEFAULT_MAX_PACKAGE_BYTES,
): Promise<Result> {
  const stats = await stat(file).catch(() => null);
  if (!stats?.isFile()) throw new PackFailure("NOT_A_FILE");
  if (stats.size > maxPackageBytes) throw new PackFailure("PACKAGE_TOO_LARGE");
  return withZipArchive(file, MAX_LISTED_ENTRIES, async (zip) =>
    work({ zip, sizeBytes: stats.size, ...(await readPackManifest(zip)) }),
  ).catch((error: unknown) => {
    // Only this one code is translated; other errors, also those thrown by work, pass through
    // unchanged.
    throw errorCode(error) === "ARCHIVE_TOO_MANY_ENTRIES" ? new PackFailure("PACK_TOO_MANY_FILES") : error;
  });
}

async function readPackManifest(zip: ZipArchive): Promise<Pick<OpenPack, "manifest" | "layout">> {
  // The hidden manifest decides the layout: a pack with both manifests is "root", and one with
  // only the top entry is "legacy".
  const hiddenEntry = zip.get(hidden(MANIFEST_ENTRY));
  const entry = hiddenEntry ?? zip.get(MANIFEST_ENTRY);
  if (!entry) throw new PackFailure("NOT_A_WORKSPACE_PACK");
  // Checked on the declared size, before the entry is read into memory.
  if (entry.declaredBytes > MAX_TEXT_BYTES) throw new PackFailure("MANIFEST_TOO_LARGE");
  const parsed = parseJson((await entry.read()).toString());
  if (parsed === undefined) throw new PackFailure("MANIFEST_CORRUPT");
  const { kind, schemaVersion } = fieldsOf(parsed);
  if ((kind !== PACK_KIND && kind !== APP_KIND) || !Number.isInteger(schemaVersion))
    throw new PackFailure("NOT_A_WORKSPACE_PACK");
  // Version 1 passes and 2 is refused as too new, while a version given as the text "1" has
  // already failed the integer test.
  if (Number(schemaVersion) > PACK_SCHEMA_VERSION) throw new PackFailure("PACK_TOO_NEW");
  return { manifest: { ...fieldsOf(parsed), kind }, layout: hiddenEntry ? "root" : "legacy" };
}
