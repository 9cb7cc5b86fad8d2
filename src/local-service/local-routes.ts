/*
 * Answers a client's first requests on this machine from a table of method and path. The replies
 * are built from constants, the bundled skill registry and the request itself. The policy and
 * config replies are functions of their own, so that another table can give them other features or
 * content.
 */
import { readJsonFile } from "../main/base/index.ts";
import { bundledRegistryPath } from "../main/config/index.ts";
import { fieldsOf, type LooseRecord } from "../shared/values/index.ts";
import { type Reply, type RouteRequest, type Routes, success } from "./routes.ts";

/**
 * 24 × 60 × 60,000 ms is 86,400,000 ms, one day from the moment of each answer.
 */
const POLICY_LIFE_MS = 24 * 60 * 60_000;

/** No models and no tokens, so there is nothing in it that could expire. */
export const LOCAL_CONFIG = {
  characterWorlds: { enabled: true },
};

/** All that the workbench gets without a publisher. */
export const LOCAL_ROUTES: Routes = {
  "GET /health": () => success(),
  "GET /api/client/bootstrap": (request) =>
    policyReply(request, { account: false, accountLogin: false, support: false, mobile: false }),
  "GET /api/skills/registry": shippedSkillRegistry,
  "POST /api/devices/register": () => success(),
  "POST /api/client/config": (request) => configReply(request, { effectiveConfig: LOCAL_CONFIG }),
};

function shippedSkillRegistry(): Reply {
  const read = readJsonFile(bundledRegistryPath() ?? "");
  return success(fieldsOf(read.state === "ok" && read.value));
}

export function policyReply({ baseUrl }: RouteRequest, features: Record<string, boolean>): Reply {
  return success({
    schemaVersion: 1,
    region: "local",
    apiBaseUrl: baseUrl,
    features: { usage: true, ...features },
    expiresAt: new Date(Date.now() + POLICY_LIFE_MS).toISOString(),
  });
}

export function configReply(
  { body, sign }: RouteRequest,
  content: {
    readonly effectiveConfig: LooseRecord;
    readonly configVersion?: string;
    readonly expiresAt?: string;
  },
): Reply {
  // The content comes last, so its configVersion replaces "local" if it has one. The signature
  // covers exactly this record: deviceId and appliedProfileIds are added after signing and are not
  // part of it.
  const signed = { schemaVersion: 1, configVersion: "local", ...content };
  return success({
    ...signed,
    signature: sign(signed),
    deviceId: fieldsOf(body).deviceId,
    appliedProfileIds: [],
  });
}
