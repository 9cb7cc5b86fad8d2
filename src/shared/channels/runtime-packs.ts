import type { Attachment } from "../records/index.ts";
import { call, callPacked, plainOrEmpty, removablePush } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";

/** A local runtime that is installed on demand, such as an office suite or a browser. */
export interface RuntimePack {
  id: string;
  label: string;
  description: string;
  sizeEstimate: string;
  installed: boolean;
  installing: boolean;
  /** A Python pack where there is no Python runtime: it cannot be installed. */
  needsPython: boolean;
  /** "artifact" when it was downloaded, "bundled" when it ships, "system" for the machine's own program; else empty. */
  source: string;
  path: string;
  version: string;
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
  writtenBytes?: number;
  totalBytes?: number;
}

export interface HealthCheck {
  id: string;
  ok: boolean;
  status: "ok" | "failed" | "missing";
  /** Of "missing" a code, of "failed" what the program said. */
  error?: string;
  path?: string;
  /** The first line that the program printed. */
  output?: string;
  probe?: string;
}

export type PackHealth = Omit<HealthCheck, "status"> & {
  status: HealthCheck["status"] | "unknown" | "not_installed";
  checks?: readonly HealthCheck[];
};

export interface BaseRuntimeHealth {
  ok: boolean;
  root: string;
  checks: HealthCheck[];
  modules: (HealthCheck & { module: string; required: boolean })[];
}

export interface DependencyHealth {
  ok: boolean;
  base: BaseRuntimeHealth;
  packs: PackHealth[];
}

export interface RuntimePackNeeds {
  requiredPackIds: string[];
  missingPackIds: string[];
  installingPackIds: string[];
}

/** A change ends the runners that rest, so that each conversation goes on with what is installed now. */
export type RunnerRefresh = { terminated: string[]; error?: string };

type Changed<Fields extends object = object> =
  ({ ok: true; runnerRefresh: RunnerRefresh } & Fields) | Refusal;

type InstallRequest = { id: string; force?: boolean; repair?: boolean };

export const runtimePackMembers = {
  listRuntimePacks: call<IpcResult<{ packs: RuntimePack[] }>>("runtime-packs:list"),
  getRuntimePackLocation: call<IpcResult<RuntimePackLocation>>("runtime-packs:location"),
  /** Asks for a folder; when the user closes the dialog, the answer still says where packs are. */
  chooseRuntimePackLocation: call<Changed<RuntimePackLocation> | (Canceled & RuntimePackLocation)>(
    "runtime-packs:choose-location",
  ),
  resetRuntimePackLocation: call<Changed<RuntimePackLocation>>("runtime-packs:reset-location"),
  checkRuntimePackAvailability: callPacked<
    [ids?: readonly string[]],
    IpcResult<{ packs: { id: string; available: boolean; error?: string }[] }>
  >("runtime-packs:availability").as((ids = []) => [{ ids }]),
  /** Without an id every pack is looked at; `ok` is true when all that is installed is healthy. */
  checkRuntimePackHealth: callPacked<[id?: string], DependencyHealth>("runtime-packs:health").as((id) => [
    typeof id === "string" && id ? { id } : {},
  ]),
  preflightRuntimePacks: call<
    [request?: { text?: string; files?: readonly Pick<Attachment, "name" | "path">[] }],
    RuntimePackNeeds & { ok?: true }
  >("runtime-packs:preflight", plainOrEmpty),
  installRuntimePack: callPacked<[idOrRequest: string | InstallRequest], Changed<{ path: string }>>(
    "runtime-packs:install",
  ).as((idOrRequest) => [typeof idOrRequest === "object" && idOrRequest ? idOrRequest : { id: idOrRequest }]),
  uninstallRuntimePack: callPacked<[id: string], Changed>("runtime-packs:uninstall").as((id) => [{ id }]),
  onRuntimePackProgress: removablePush<RuntimePackProgress>("runtime-packs:progress"),
};
