/* Gives the files that turns made an id that follows from their content, and finds generated media again that was renamed. */

import { createHash } from "node:crypto";
import path from "node:path";
import { isFolderOrInside, namesIn, statOrNull } from "../base/index.ts";
import { ArtifactManifest, fileFingerprint, type RegisteredArtifact } from "./artifact-manifest.ts";
import { mediaKindOf } from "./media-types.ts";
import { GENERATED_ASSETS } from "./recovery.ts";

export type ArtifactDetails = Partial<
  Pick<RegisteredArtifact, "kind" | "mimeType" | "aliases" | "sessionId" | "turnId" | "source">
> & { readonly workspacePath: string };

/**
 * A success may carry an empty `artifactId`: the file exists but was never registered.
 * `ARTIFACT_NOT_FOUND` means that the manifest has an id for the path and no entry for that id.
 */
export type ArtifactAnswer =
  | { readonly ok: true; readonly artifactId: string; readonly path: string }
  | {
      readonly ok: false;
      readonly error: "INVALID_PATH" | "OUTSIDE_WORKSPACE" | "NOT_FOUND" | "ARTIFACT_NOT_FOUND";
      /** Of an artifact that is known, but gone. */
      readonly artifactId?: string;
    };

const sha1 = (text: string) => createHash("sha1").update(text).digest("hex");

/** Null for a path outside the workspace. */
function relativePathOf(workspace: string, filePath: string): string | null {
  const absolute = path.resolve(filePath);
  return isFolderOrInside(workspace, absolute)
    ? path.relative(workspace, absolute).split(path.sep).join("/")
    : null;
}

/**
 * The newest registration decides where an artifact is. With the same content in "a.docx" and then
 * "copy.docx", one entry results: its current path is "copy.docx", its aliases are both. New
 * content in "a.docx" makes a second entry, and the alias "a.docx" then points to that one.
 */
export function registerArtifactPath(filePath: string, details: ArtifactDetails): ArtifactAnswer {
  if (!filePath.trim() || !details.workspacePath.trim()) return { ok: false, error: "INVALID_PATH" };
  const workspace = path.resolve(details.workspacePath);
  const currentPath = relativePathOf(workspace, filePath);
  if (currentPath === null) return { ok: false, error: "OUTSIDE_WORKSPACE" };
  const stats = statOrNull(filePath);
  if (!stats?.isFile()) return { ok: false, error: "NOT_FOUND" };

  // A file that cannot be read still gets an id, from its path, size and time of change. Such an
  // id changes with each of these.
  const fingerprint =
    fileFingerprint(filePath, stats.size) || sha1(`${currentPath}:${stats.size}:${stats.mtimeMs}`);
  // The workspace is part of the hash, so equal files in two workspaces have different ids.
  const artifactId = `art_${sha1(`${workspace}:${fingerprint}`).slice(0, 20)}`;
  // Read anew on each call and written back whole. Nothing is awaited in between, so no other call
  // in this process can slip in.
  const manifest = new ArtifactManifest(workspace);
  const known = manifest.get(artifactId);
  const givenOrKnown = (name: "mimeType" | "sessionId" | "turnId" | "source") =>
    details[name] || known?.[name] || "";
  // Aliases outside the workspace are dropped without an error.
  const givenAliases = (details.aliases ?? []).flatMap((alias) => relativePathOf(workspace, alias) ?? []);
  const now = new Date().toISOString();
  manifest.save({
    artifactId,
    kind: details.kind || mediaKindOf(filePath) || "file",
    ext: path.extname(filePath).toLowerCase(),
    mimeType: givenOrKnown("mimeType"),
    bytes: stats.size,
    fingerprint,
    currentPath,
    aliases: [...new Set([...(known?.aliases ?? []), currentPath, ...givenAliases])],
    sessionId: givenOrKnown("sessionId"),
    turnId: givenOrKnown("turnId"),
    source: givenOrKnown("source"),
    createdAt: known?.createdAt || now,
    updatedAt: now,
  });
  // The answer is a success even when the manifest could not be written.
  return { ok: true, artifactId, path: path.resolve(filePath) };
}

export interface MovedFile {
  readonly from: string;
  readonly to: string;
}

/** Answers go on naming a file by the path that it had then. */
export function noteMovedArtifacts(workspacePath: string, moved: readonly MovedFile[]): void {
  // `path.resolve` would turn an empty text into the current directory.
  if (!workspacePath) return;
  const workspace = path.resolve(workspacePath);
  const places = new Map(
    moved.map(({ from, to }) => [relativePathOf(workspace, from), relativePathOf(workspace, to)]),
  );
  const manifest = new ArtifactManifest(workspace);
  const updatedAt = new Date().toISOString();
  // Every entry at the old path follows, not just the one its alias points to: a file registered
  // with two contents has two entries there. A move out of the workspace has no new path and
  // leaves the entry as it was.
  const artifacts = manifest.all().flatMap((artifact) => {
    const currentPath = places.get(artifact.currentPath);
    return currentPath ? { ...artifact, currentPath, updatedAt } : [];
  });
  manifest.save(...artifacts);
}

/** Where the file is now that once had this path. */
export function resolveArtifactReference(reference: {
  readonly workspacePath: string;
  readonly path: string;
}): ArtifactAnswer {
  const workspace = path.resolve(reference.workspacePath);
  const asked = relativePathOf(workspace, reference.path);
  if (asked === null) return { ok: false, error: "OUTSIDE_WORKSPACE" };
  const manifest = new ArtifactManifest(workspace);
  const artifactId = manifest.idAt(asked);
  if (!artifactId)
    return statOrNull(reference.path)
      ? { ok: true, artifactId, path: reference.path }
      : { ok: false, error: "NOT_FOUND" };
  const artifact = manifest.get(artifactId);
  if (!artifact) return { ok: false, error: "ARTIFACT_NOT_FOUND" };

  // An absolute path in the manifest would win over the workspace here, hence the check on the
  // result. The content is not compared, so a file edited in place still counts.
  const lastSeen = path.resolve(workspace, artifact.currentPath);
  if (isFolderOrInside(workspace, lastSeen) && statOrNull(lastSeen)?.isFile())
    return { ok: true, artifactId, path: lastSeen };
  const name = findMatchingGeneratedMedia(workspace, artifact);
  if (!name) return { ok: false, error: "NOT_FOUND", artifactId };
  const currentPath = `${GENERATED_ASSETS}/${name}`;
  const aliases = [...new Set([...artifact.aliases, currentPath])];
  // Saved so that the next lookup finds the file without a search.
  manifest.save({ ...artifact, currentPath, aliases, updatedAt: new Date().toISOString() });
  return { ok: true, artifactId, path: path.join(workspace, currentPath) };
}

export function recordArtifactAlias(alias: {
  readonly workspacePath: string;
  readonly fromPath: string;
  readonly toPath: string;
}): ArtifactAnswer {
  const { workspacePath, fromPath, toPath } = alias;
  // Only the place of the old path is checked, for the file need not exist there any more.
  if (relativePathOf(workspacePath, fromPath) === null) return { ok: false, error: "OUTSIDE_WORKSPACE" };
  return registerArtifactPath(toPath, { workspacePath, aliases: [fromPath] });
}

/** The name of a file in the folder of generated media that has the artifact's content. */
function findMatchingGeneratedMedia(workspace: string, artifact: RegisteredArtifact): string | undefined {
  const { bytes, fingerprint } = artifact;
  // Empty files all share one fingerprint, so a match between them would mean nothing.
  if (bytes <= 0 || !fingerprint) return undefined;
  const kind = artifact.kind || mediaKindOf(`file${artifact.ext}`) || "file";
  const folder = path.join(workspace, GENERATED_ASSETS);
  // Kind and size are compared first, as the fingerprint may read up to 32 MiB of a candidate.
  return namesIn(folder).find((name) => {
    const candidate = path.join(folder, name);
    const stats = mediaKindOf(name) === kind ? statOrNull(candidate) : null;
    return stats?.isFile() && stats.size === bytes && fileFingerprint(candidate, bytes) === fingerprint;
  });
}
