/*
 * Works out which packs a turn's words and files call for, and obtains those that are absent.
 * preflightRuntimePacks sorts the ids into missing and installing, buildRuntimePackAdvisory puts
 * that into words for the model, and prepare goes through the ids, asking for and installing each.
 * The installer does the work and owns the running installs; what is kept here is only when a pack
 * was last given up.
 */
import path from "node:path";
import type { RuntimePackNeeds, RuntimePackProgress } from "../../shared/channels/index.ts";
import type { Attachment } from "../../shared/records/index.ts";
import type { RuntimePackInstaller } from "./install/installer.ts";
import { installedRuntimePackIds } from "./installed-packs.ts";
import { PACK_SPECS, packSpec } from "./specs.ts";

/** A turn waits for a download, but not for a service that is slow to say whether there is one. */
const AVAILABILITY_WAIT_MS = 1500;
/** For so long, turns do not ask again for a pack that could not be had. */
const RETRY_AFTER_MS = 30 * 60_000;

export type PackProgressEvent = {
  /** "unavailable": the user has to install the program that `detail` names. */
  readonly phase?: string;
  readonly id?: string;
  readonly detail?: string;
  readonly writtenBytes?: number;
  readonly totalBytes?: number;
};

/**
 * The words and the attachments are judged separately, and their packs are then joined.
 */
export interface PackRequest {
  readonly text: string;
  readonly files: readonly Attachment[];
}

export interface PreparedPacks {
  readonly ok: boolean;
  readonly readyPackIds?: readonly string[];
  readonly failedPackIds?: readonly string[];
  readonly unavailablePackIds?: readonly string[];
  /** A pack was installed, which a running engine does not know. */
  readonly refreshRequired?: boolean;
}

/** The packs as a turn sees them. */
export interface RuntimePackServices {
  installedRuntimePackIds(): ReadonlySet<string>;
  installingRuntimePackIds(): ReadonlySet<string>;
  preflightRuntimePacks(request: PackRequest): RuntimePackNeeds;
  /** Tells the model what is missing; empty when nothing is. */
  buildRuntimePackAdvisory(needs: RuntimePackNeeds): string;
  /** Installs what can be had. */
  prepare(input: {
    readonly turnId: string;
    readonly requiredPackIds: readonly string[];
    onProgress(event: PackProgressEvent): void;
    /** Asked before a download, which may take long, since words of the request have only raised the question. */
    isNeeded(whatItDoes: string): Promise<boolean>;
  }): Promise<PreparedPacks>;
  publishRuntimePackProgress(progress: RuntimePackProgress): void;
}

/**
 * "failed" means that an install was tried. "unavailable" means that none was offered in time, or
 * that the pack was given up a short while ago. "unneeded" means that isNeeded said no.
 */
type Outcome = "ready" | "failed" | "unavailable" | "unneeded";
type Preparation = Parameters<RuntimePackServices["prepare"]>[0];

export function createRuntimePackServices(
  installer: RuntimePackInstaller,
  packIdsAskedFor: (request: PackRequest) => readonly string[],
): RuntimePackServices {
  // By pack id, in memory only. A later failure overwrites the time and nothing removes it, so an
  // entry also shows that the pack has been given up before.
  const givenUpAt = new Map<string, number>();

  const isOffered = (id: string) =>
    new Promise<boolean>((resolve, reject) => {
      // Whichever settles first decides: after 1.5 seconds the pack counts as not offered, and a
      // later answer changes nothing.
      const timer = setTimeout(resolve, AVAILABILITY_WAIT_MS, false);
      installer
        .checkRuntimePackAvailability([id])
        .then(([pack]) => resolve(pack?.available === true), reject)
        .finally(() => clearTimeout(timer));
    });

  async function install(id: string, { onProgress, isNeeded }: Preparation): Promise<Outcome> {
    // An install that is already running is joined without either question, since its download has
    // been decided on.
    if (!installer.installingRuntimePackIds().has(id)) {
      if (!(await isOffered(id))) return "unavailable";
      if (!(await isNeeded(packSpec(id)?.description ?? id))) return "unneeded";
    }
    const detail = packSpec(id)?.label ?? id;
    // Listens before the install is asked for, so that its first step is not missed. The installer
    // reports on all packs, hence the comparison of ids.
    const stopListening = installer.onProgress((progress) => {
      if (progress.id === id) onProgress({ ...progress, detail });
    });
    // The listener goes as soon as this install ends, or each turn would leave one behind.
    const { ok } = await installer.installRuntimePack(id).finally(stopListening);
    return ok ? "ready" : "failed";
  }

  async function obtain(id: string, preparation: Preparation): Promise<Outcome> {
    const lastTry = givenUpAt.get(id);
    // A pack given up at 12:00 is answered at once at 12:10, with no request and no event; at
    // 12:31 it is tried again.
    if (lastTry !== undefined && Date.now() - lastTry < RETRY_AFTER_MS) return "unavailable";
    const outcome = await install(id, preparation);
    // Neither of these is noted, so a pack that one turn did not need is asked about again in the
    // next.
    if (outcome === "ready" || outcome === "unneeded") return outcome;
    givenUpAt.set(id, Date.now());
    const spec = packSpec(id);
    // A Python pack is nothing that the user could install in its place.
    if (lastTry === undefined && spec && !spec.pythonPath)
      preparation.onProgress({ id, phase: "unavailable", detail: spec.label });
    return outcome;
  }

  return {
    installedRuntimePackIds,
    installingRuntimePackIds: () => installer.installingRuntimePackIds(),
    publishRuntimePackProgress: (progress) => installer.publishRuntimePackProgress(progress),
    buildRuntimePackAdvisory,
    preflightRuntimePacks(request) {
      // A set, as a pack may be named by the words and by a file too.
      const requiredPackIds = [...new Set([...packIdsAskedFor(request), ...packIdsForFiles(request.files)])];
      // Finding the installed packs reads folders and records, which a turn that needs none is
      // spared.
      const installed = requiredPackIds.length > 0 ? installedRuntimePackIds() : new Set();
      const absent = requiredPackIds.filter((id) => !installed.has(id));
      // Splits only what is absent: an installed pack that is just being installed anew is in
      // neither list.
      const installing = installer.installingRuntimePackIds();
      return {
        requiredPackIds,
        missingPackIds: absent.filter((id) => !installing.has(id)),
        installingPackIds: absent.filter((id) => installing.has(id)),
      };
    },
    async prepare(preparation) {
      const ids: Record<Outcome, string[]> = { ready: [], failed: [], unavailable: [], unneeded: [] };
      // One after another, so that downloads and questions do not overlap. With one pack ready,
      // one failed and one unneeded, ok is false and refreshRequired true; the unneeded one
      // appears in no list and does not count against ok.
      for (const id of preparation.requiredPackIds) ids[await obtain(id, preparation)].push(id);
      return {
        ok: ids.failed.length + ids.unavailable.length === 0,
        readyPackIds: ids.ready,
        failedPackIds: ids.failed,
        unavailablePackIds: ids.unavailable,
        refreshRequired: ids.ready.length > 0,
      };
    },
  };
}

/**
 * "Report.PDF" gives ".pdf", so the table's extensions match only in lower case and with their
 * dot. A file without a name is judged by its path.
 */
function packIdsForFiles(files: readonly Attachment[]): string[] {
  const attached = files.map((file) => path.extname(file.name || file.path || "").toLowerCase());
  return Object.values(PACK_SPECS)
    .filter(({ extensions = [] }) => extensions.some((extension) => attached.includes(extension)))
    .map(({ id }) => id);
}

/**
 * Each pack is listed by id and label, or by the id twice when it has no spec.
 */
function buildRuntimePackAdvisory({ missingPackIds, installingPackIds }: RuntimePackNeeds): string {
  const listed = (ids: readonly string[]) =>
    ids.map((id) => `${id} (${packSpec(id)?.label ?? id})`).join(", ");
  const lines = [
    ...(missingPackIds.length > 0
      ? [`Dependency packs that are not installed: ${listed(missingPackIds)}.`]
      : []),
    ...(installingPackIds.length > 0
      ? [`Dependency packs still being installed: ${listed(installingPackIds)}.`]
      : []),
  ];
  const advice =
    "Words and files of the request have named them, so pass over those that it does not need, and do not speak of them. Do not wait for the others: do what the available tools allow, and tell the user plainly what could not be done or checked without them.";
  // The advice refers to the lists above it, so it is never sent alone.
  return lines.length > 0 ? [...lines, advice].join("\n") : "";
}
