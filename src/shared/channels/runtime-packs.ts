import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plainOrEmpty, removablePush } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";

/** A local runtime that is installed on demand, such as an office suite or a browser. */
export interface RuntimePack {
  id: string;
  label: string;
  description: string;
  installed: boolean;
  [field: string]: unknown;
}

/** Where packs are stored. */
export interface RuntimePackLocation {
  root: string;
  fallbackRoots?: string[];
}

export interface RuntimePackProgress {
  id: string;
  jobId?: string;
  turnId?: string;
  phase: string;
  error?: string;
  /** ISO 8601. */
  at: string;
  [field: string]: unknown;
}

export interface RuntimePackNeeds {
  requiredPackIds: string[];
  missingPackIds: string[];
  installingPackIds: string[];
}

/** A change ends the runners that rest, so that each conversation goes on with what is installed now. */
type Changed<Fields extends object = object> =
  ({ ok: true; runnerRefresh: { terminated: string[]; error?: string } } & Fields) | Refusal;

type InstallRequest = { id: string; force?: boolean; repair?: boolean };

export const runtimePackMembers = {
  listRuntimePacks: call<IpcResult<{ packs: RuntimePack[] }>>("runtime-packs:list"),
  getRuntimePackLocation: call<IpcResult<RuntimePackLocation>>("runtime-packs:location"),
  /** Asks for a folder; when the user closes the dialog, the answer still says where packs are. */
  chooseRuntimePackLocation: call<Changed<RuntimePackLocation> | (Canceled & RuntimePackLocation)>(
    "runtime-packs:choose-location",
  ),
  resetRuntimePackLocation: call<Changed<RuntimePackLocation>>("runtime-packs:reset-location"),
  checkRuntimePackAvailability: callPacked<[ids?: readonly string[]], IpcResult<LooseRecord>>(
    "runtime-packs:availability",
  ).as((ids = []) => [{ ids }]),
  /** Without an id every pack is looked at; `ok` is true when all that is installed is healthy. */
  checkRuntimePackHealth: callPacked<[id?: string], { ok: boolean; base: LooseRecord; packs: unknown }>(
    "runtime-packs:health",
  ).as((id) => [typeof id === "string" && id ? { id } : {}]),
  preflightRuntimePacks: call<
    [request?: { text?: string; files?: readonly unknown[] }],
    RuntimePackNeeds & { ok?: true }
  >("runtime-packs:preflight", plainOrEmpty),
  installRuntimePack: callPacked<[idOrRequest: string | InstallRequest], Changed<{ path: string }>>(
    "runtime-packs:install",
  ).as((idOrRequest) => [typeof idOrRequest === "object" && idOrRequest ? idOrRequest : { id: idOrRequest }]),
  uninstallRuntimePack: callPacked<[id: string], Changed>("runtime-packs:uninstall").as((id) => [{ id }]),
  onRuntimePackProgress: removablePush<RuntimePackProgress>("runtime-packs:progress"),
};
