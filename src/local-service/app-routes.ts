/*
 * Offers packed apps over three routes: a list, the entry of one app, and its zip file. An entry
 * is signed for each request and names the address of the third route, together with the size and
 * hash of the bytes found there.
 */
import { sha256Hex } from "../main/base/index.ts";
import type { LooseRecord } from "../shared/values/index.ts";
import { type Reply, type RouteRequest, type Routes, refusal, success } from "./routes.ts";

export interface OfferedApp {
  readonly entry: LooseRecord & { readonly id: string };
  readonly bytes: Uint8Array;
}

/** The app catalogue and its downloads. The apps are packed once, when they are first asked for. */
export function appRoutes(pack: () => Promise<readonly OfferedApp[]>): Routes {
  // Keeps the promise and not its result, so that requests which arrive during the packing share
  // one run.
  let packed: ReturnType<typeof pack> | undefined;
  const apps = () => {
    packed ??= pack();
    return packed;
  };
  const ofApp =
    (reply: (app: OfferedApp, request: RouteRequest) => Reply) => async (request: RouteRequest) => {
      const app = (await apps()).find(({ entry }) => entry.id === request.params.id);
      return app ? reply(app, request) : refusal("NOT_FOUND", 404);
    };
  return {
    "GET /api/apps/catalog": async (request) =>
      success({ apps: (await apps()).map((app) => signedEntry(app, request)) }),
    "POST /api/apps/:id/download": ofApp((app, request) => success({ app: signedEntry(app, request) })),
    "GET /api/apps/:id/package": ofApp(({ bytes }) => ({ bytes, mediaType: "application/zip" })),
  };
}

/**
 * The signature covers the id along with the hash, so it fits no other app. The id is encoded to
 * stay one segment of the path: "a/b" becomes "a%2Fb", which the route decodes again.
 */
function signedEntry({ entry, bytes }: OfferedApp, { baseUrl, sign }: RouteRequest): LooseRecord {
  const sha256 = sha256Hex(bytes);
  return {
    ...entry,
    sizeBytes: bytes.length,
    downloadUrl: `${baseUrl}/api/apps/${encodeURIComponent(entry.id)}/package`,
    sha256,
    signature: sign({ appId: entry.id, sha256 }),
  };
}
