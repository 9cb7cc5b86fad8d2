import type { IpcResult, LocalMediaStatus } from "../../shared/channels/index.ts";
import { localPathOf, statOrNull, withoutPercentCodes } from "../base/index.ts";
import { allowedRoots, workspaceOf } from "./allowed-roots.ts";
import { mediaKindOf, servedTypeOf } from "./media-types.ts";
import {
  isGeneratedAssetsMedia,
  resolveGeneratedMediaByBasename,
  resolveRecoveredGeneratedMediaPath,
} from "./recovery.ts";

type RegistryAnswer = { ok: true; artifactId: string } | { ok: false };

/** What a workspace remembers of the files that were made in it. */
export interface ArtifactRegistry {
  /** Where the file is now that once had this path. A failure with an id means: known, but gone. */
  resolveArtifactReference(reference: {
    workspacePath: string;
    path: string;
  }): { ok: true; path: string; artifactId: string } | { ok: false; artifactId?: string };
  recordArtifactAlias(alias: { workspacePath: string; fromPath: string; toPath: string }): RegistryAnswer;
  registerArtifactPath(
    filePath: string,
    details: { workspacePath: string; aliases: string[]; kind: string },
  ): RegistryAnswer;
}

export type MediaRefusal = "INVALID_PATH" | "NOT_FOUND" | "NOT_FILE" | "NOT_AUTHORIZED" | "KEPT_PRIVATE";

export interface FoundMediaFile {
  ok: true;
  path: string;
  originalPath?: string;
  workspacePath: string;
  artifactId: string;
  byteSize: number;
  mime: string;
}

export interface LocalMedia {
  /** Where a path or a file address leads. A generated file that was moved is found again where that is possible. */
  inspect(address: string): IpcResult<LocalMediaStatus, MediaRefusal>;
  /** The same without a word to the registry about files that are where they should be, and `whole` also of what is private. */
  locate(address: string, whole?: boolean): FoundMediaFile | { ok: false; error: MediaRefusal };
}

/** Where the page loads a local file from. */
export const canonicalMediaUrl = (filePath: string): string =>
  `app-file://media/${encodeURIComponent(filePath)}`;

/** Without a registry nobody can tell whether a similar picture is the right one, so none is taken. */
export function createLocalMedia(
  registry: ArtifactRegistry | null,
  isKeptFromView: (filePath: string) => boolean = () => false,
): LocalMedia {
  const locateAsWritten: LocalMedia["locate"] = (address, whole) => {
    const asked = localPathOf(address);
    if (!asked) return { ok: false, error: "INVALID_PATH" };
    const roots = allowedRoots();
    const workspacePath = workspaceOf(asked, roots);
    const isThere = workspacePath !== null && statOrNull(asked) !== null;
    const moved = isThere ? null : findMoved(registry, asked, workspacePath, roots);
    const filePath = moved?.path || asked;
    const holder = workspaceOf(filePath, roots);
    // Looking at a path may log on to the machine that it names, so others than the allowed ones stay unseen.
    if (!holder) return { ok: false, error: "NOT_AUTHORIZED" };
    const found = statOrNull(filePath);
    if (!found) return { ok: false, error: "NOT_FOUND" };
    if (!found.isFile()) return { ok: false, error: "NOT_FILE" };
    if (!whole && isKeptFromView(filePath)) return { ok: false, error: "KEPT_PRIVATE" };
    return {
      ok: true,
      path: filePath,
      ...(filePath === asked ? {} : { originalPath: asked }),
      workspacePath: holder,
      artifactId: moved?.artifactId ?? "",
      byteSize: found.size,
      mime: servedTypeOf(filePath),
    };
  };
  const locate: LocalMedia["locate"] = (address, whole) => {
    const media = locateAsWritten(address, whole);
    const decoded = media.ok ? null : withoutPercentCodes(address);
    const other = decoded ? locateAsWritten(decoded, whole) : media;
    return other.ok ? other : media;
  };
  return {
    locate,
    inspect(address) {
      const media = locate(address);
      if (!media.ok) return media;
      const { workspacePath, ...status } = media;
      return {
        ...status,
        artifactId: media.artifactId || register(registry, media),
        recovered: media.originalPath !== undefined,
        exists: true,
        authorized: true,
        url: canonicalMediaUrl(media.path),
      };
    },
  };
}

interface MovedFile {
  path: string;
  artifactId: string;
}

function findMoved(
  registry: ArtifactRegistry | null,
  asked: string,
  workspacePath: string | null,
  roots: readonly string[],
): MovedFile | null {
  if (!workspacePath) return { path: resolveGeneratedMediaByBasename(asked, roots), artifactId: "" };
  if (!registry) return null;
  const known = registry.resolveArtifactReference({ workspacePath, path: asked });
  if (known.ok) return known;
  if (known.artifactId) return null;
  const similar = resolveRecoveredGeneratedMediaPath(asked, roots);
  if (!similar) return null;
  const recorded = registry.recordArtifactAlias({ workspacePath, fromPath: asked, toPath: similar });
  return { path: similar, artifactId: recorded.ok ? recorded.artifactId : "" };
}

function register(registry: ArtifactRegistry | null, media: FoundMediaFile): string {
  if (!registry || !isGeneratedAssetsMedia(media.path)) return "";
  const { workspacePath, originalPath } = media;
  const aliases = originalPath ? [originalPath] : [];
  const kind = mediaKindOf(media.path) ?? "";
  const registered = registry.registerArtifactPath(media.path, { workspacePath, aliases, kind });
  return registered.ok ? registered.artifactId : "";
}
