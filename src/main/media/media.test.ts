import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { beforeAll, expect, test, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import type { SchemeAnswer } from "../../shell/index.ts";
import { bindRuntimePaths } from "../config/index.ts";
import { BlobStore } from "../store/blobs/index.ts";
import { type ArtifactRegistry, createLocalMedia } from "./index.ts";
import { canonicalMediaUrl } from "./local-media.ts";
import { installBlobProtocol, installLocalMediaProtocol } from "./schemes.ts";

const root = folderForFile();
const [userData, workspace, outside] = ["data", "workspace", "outside"].map((name) =>
  path.join(root, name),
) as [string, string, string];
const assets = path.join(workspace, "generated-assets");
/**
 * Has no registry, so it finds a moved file by its exact name but never takes a similar one.
 */
const plain = createLocalMedia(null);

function write(folder: string, name: string, modifiedAt?: string): string {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "bytes");
  if (modifiedAt) utimesSync(file, new Date(modifiedAt), new Date(modifiedAt));
  return file;
}

function listWorkspaces(...folders: string[]): void {
  // The null and the empty entry come first, so every lookup also has to get past entries without
  // a path.
  const projects = [null, {}, ...folders.map((folder) => ({ path: folder }))];
  // Called for the folder that it makes; the next line replaces the content.
  write(userData, "projects.json");
  writeFileSync(path.join(userData, "projects.json"), JSON.stringify({ projects }));
}

beforeAll(() => {
  bindRuntimePaths({ userData });
  mkdirSync(assets, { recursive: true });
  listWorkspaces(workspace);
});

/**
 * Keeps the handlers that `install` registers and calls the first one, throwing if there is none.
 */
function handlersOf(install: (schemes: { handle(scheme: string, handler: Handler): void }) => void) {
  const found: Handler[] = [];
  install({ handle: (_scheme, handler) => void found.push(handler) });
  return async (address: string): Promise<SchemeAnswer> => {
    if (!found[0]) throw new Error("Nothing is served.");
    return found[0](new URL(address));
  };
}
type Handler = (url: URL) => Promise<SchemeAnswer>;

test("a file is served from the listed workspaces and the data folder only", async () => {
  const serve = handlersOf((schemes) => installLocalMediaProtocol(schemes, plain));
  // Percent sign, hash, space and umlaut would all break an address that did not encode them, and
  // the extension is in capitals.
  const picture = write(workspace, "100% #1 ü.PNG");
  const stranger = write(outside, "secret.png");
  expect(await serve(canonicalMediaUrl(picture))).toEqual({
    status: 200,
    filePath: picture,
    mime: "image/png",
  });
  expect(plain.inspect(pathToFileURL(picture).href)).toMatchObject({ ok: true, path: picture, byteSize: 5 });
  // No file has the encoded name, so the first look fails and `locate` succeeds on its second,
  // with the percent codes taken out.
  expect(plain.inspect(encodeURI(picture))).toMatchObject({ ok: true, path: picture });

  // A missing file outside gets the same 403 as an existing one, because the folder is checked
  // before the disk. The `..` is written by hand since `path.join` would resolve it, and `-2`
  // makes a sibling that merely begins like the workspace. The broken escape makes decoding throw,
  // which ends as an empty path and so 400.
  const statuses: [address: string, status: number][] = [
    [canonicalMediaUrl(stranger), 403],
    [canonicalMediaUrl(path.join(outside, "missing.png")), 403],
    [canonicalMediaUrl(`${workspace}/../outside/secret.png`), 403],
    [canonicalMediaUrl(`${workspace}-2/a.png`), 403],
    [canonicalMediaUrl(path.join(workspace, "missing.png")), 404],
    [canonicalMediaUrl(workspace), 400],
    ["app-file://media/relative.png", 400],
    ["app-file://media/%E0%A4%A", 400],
    ["app-file://media/", 400],
  ];
  for (const [address, status] of statuses) expect(await serve(address), address).toMatchObject({ status });

  // The same address is refused once the workspace is off the list, so the list must not be
  // remembered from the earlier requests.
  listWorkspaces();
  expect(await serve(canonicalMediaUrl(picture))).toMatchObject({ status: 403 });
  listWorkspaces(workspace);
});

test("a private file is served only where the user is to judge it whole", async () => {
  const picture = write(workspace, "passport.png");
  const media = createLocalMedia(null, (file) => file === picture);
  const serve = handlersOf((schemes) => installLocalMediaProtocol(schemes, media));
  expect(await serve(canonicalMediaUrl(picture))).toMatchObject({ status: 403 });
  // The parameter has no value; its presence is enough.
  expect(await serve(`${canonicalMediaUrl(picture)}?whole`)).toMatchObject({ status: 200 });
  // `inspect` never passes `whole`, so a private file stays refused there.
  expect(media.inspect(picture)).toEqual({ ok: false, error: "KEPT_PRIVATE" });
});

test("a blob is served by the hash of its content", async () => {
  const serve = handlersOf((schemes) => installBlobProtocol(schemes));
  const blobs = new BlobStore(path.join(userData, "blobs"));
  const { hash } = blobs.write(Buffer.from("a picture"));
  const served = { status: 200, filePath: blobs.pathFor(hash), isImmutable: true };
  // URL parsing keeps the case of the host for a scheme like this one, so the handler has to lower
  // it before the lookup.
  expect(await serve(`app-blob://${hash.toUpperCase()}?t=image%2Fpng`)).toEqual({
    ...served,
    mime: "image/png",
  });
  expect(await serve(`app-blob://${hash}`)).toEqual({ ...served, mime: "application/octet-stream" });
  // One character short fails the check of the form, while 64 zeros pass it and are just not
  // stored.
  expect(await serve(`app-blob://${hash.slice(1)}`)).toMatchObject({ status: 400 });
  expect(await serve(`app-blob://${"0".repeat(64)}`)).toMatchObject({ status: 404 });
});

test("a generated file is found under its name in another workspace", () => {
  const moved = write(assets, "image-1-2026-01-05T08-30-12-345Z-ab.png");
  // Same name and same parent folder name, but under no allowed root, which is what starts the
  // search by name.
  const asked = path.join(outside, "generated-assets", path.basename(moved));
  expect(plain.inspect(asked)).toMatchObject({ ok: true, recovered: true, path: moved, originalPath: asked });
  // Without `generated-assets` as its parent the path does not count as generated, so nothing is
  // searched.
  expect(plain.inspect(path.join(outside, path.basename(moved)))).toEqual({
    ok: false,
    error: "NOT_AUTHORIZED",
  });
});

test("a similar file stands in only for one that the registry has never seen", () => {
  const asked = path.join(assets, "video-2026-01-05T08-30-12-345Z.mp4");
  // Against 08:30:12.345 in the name, this one is about 48 seconds off and the next about 90
  // minutes; the picture is nearest of all but of another kind.
  const near = write(assets, "near.webm", "2026-01-05T08:31:00Z");
  write(assets, "farther.mp4", "2026-01-05T07:00:00Z");
  write(assets, "picture.png", "2026-01-05T08:30:12Z");
  const registry = {
    resolveArtifactReference: vi.fn<ArtifactRegistry["resolveArtifactReference"]>(() => ({ ok: false })),
    recordArtifactAlias: vi.fn(() => ({ ok: true, artifactId: "art_1" }) as const),
    registerArtifactPath: vi.fn(() => ({ ok: true, artifactId: "art_2" }) as const),
  };
  const media = createLocalMedia(registry);
  // The id comes from recording the alias, so the file is not registered as well. The file asked
  // for directly below is in its place and gets its id by registering.
  expect(media.inspect(asked)).toMatchObject({ ok: true, path: near, artifactId: "art_1" });
  expect(media.inspect(near)).toMatchObject({ ok: true, recovered: false, artifactId: "art_2" });
  expect(plain.inspect(asked)).toEqual({ ok: false, error: "NOT_FOUND" });

  // A failure with an id means known but gone, so the similar file is not taken although it still
  // lies there.
  registry.resolveArtifactReference.mockReturnValue({ ok: false, artifactId: "art_3" });
  expect(media.inspect(asked)).toEqual({ ok: false, error: "NOT_FOUND" });
  const secret = write(outside, "secret.mp4");
  // Even a path that the registry names has to lie under an allowed root.
  registry.resolveArtifactReference.mockReturnValue({ ok: true, path: secret, artifactId: "art_3" });
  expect(media.inspect(asked)).toEqual({ ok: false, error: "NOT_AUTHORIZED" });

  registry.resolveArtifactReference.mockReturnValue({ ok: false });
  for (const file of [near, path.join(assets, "farther.mp4")]) {
    // One millisecond beyond the six hours after 08:30:12.345. Both videos are moved, since either
    // one within the window would be found.
    utimesSync(file, new Date("2026-01-05T14:30:12.346Z"), new Date("2026-01-05T14:30:12.346Z"));
  }
  expect(media.inspect(asked)).toEqual({ ok: false, error: "NOT_FOUND" });
});
