/*
 * Keeps one running install for each pack id and tells listeners how it goes. A request first
 * looks at what is present, then asks for an artifact, then hands over to installPack, whose steps
 * come back through a throttled report. The map of running installs is the shared state: listing
 * shows it, a second request joins through it, and removal is refused while it holds the id.
 */
import { rm } from "node:fs/promises";
import type { RuntimePack, RuntimePackProgress } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { checkRuntimePackHealth } from "../health/pack-health.ts";
import { baseProvidedPackDir } from "../host-programs.ts";
import {
  effectivePackEntry,
  installRecordsIn,
  packDirIn,
  storageFolders,
  writeInstallRecord,
} from "../installed-packs.ts";
import { type PackFailure, packFailure } from "../pack-failure.ts";
import { PACK_SPECS, type PackSpec, packSpec } from "../specs.ts";
import { findPackArtifact, needsPython, type PackService } from "./artifact.ts";
import { type InstallAnswer, type InstallStep, installPack } from "./install-pack.ts";

const PROGRESS_EVERY_MS = 250;

export interface InstallOptions {
  /** Installs anew what is there. */
  readonly force?: boolean;
  /** Installs anew what is there and does not work. */
  readonly repair?: boolean;
}

type ProgressListener = (progress: RuntimePackProgress) => void;

/** Installs and removes packs. Whoever asks for a pack that is being installed joins that install. */
export class RuntimePackInstaller {
  readonly #service: PackService;
  /**
   * Holds an id from the request until its answer is known, also while it is only being looked up.
   */
  readonly #installs = new Map<string, Promise<InstallAnswer>>();
  readonly #listeners = new Set<ProgressListener>();

  constructor(service: PackService) {
    this.#service = service;
  }

  /** Every install ends with the phase "installed" or "failed". Answers the function that ends the listening. */
  onProgress(listener: ProgressListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  publishRuntimePackProgress(progress: RuntimePackProgress): void {
    for (const listener of this.#listeners) listener(progress);
  }

  installingRuntimePackIds(): Set<string> {
    return new Set(this.#installs.keys());
  }

  listRuntimePacks(): RuntimePack[] {
    return Object.values(PACK_SPECS).map((spec) => {
      const { id, label, description, sizeEstimate } = spec;
      // A pack that is nowhere gets empty strings, and the empty source is what makes it not
      // installed.
      const { source = "", dir = "", version = "" } = presenceOf(spec) ?? {};
      const state = {
        installed: source !== "",
        installing: this.#installs.has(id),
        source,
        path: dir,
        version,
      };
      return { id, label, description, sizeEstimate, needsPython: needsPython(spec), ...state };
    });
  }

  /** Which of these packs can be downloaded, and why the others cannot. */
  checkRuntimePackAvailability(ids: readonly string[]) {
    // The checks run side by side, and the answers keep the order of the ids.
    return Promise.all(
      ids.map(async (id) => {
        const artifact = await findPackArtifact(this.#service, id);
        return artifact.ok ? { id, available: true } : { id, available: false, error: artifact.error };
      }),
    );
  }

  /** Never rejects. */
  installRuntimePack(id: string, options: InstallOptions = {}): Promise<InstallAnswer> {
    // A joining caller gets the running promise, and its own options are not looked at. The catch
    // stands before the then, so that an exception also passes through the clean-up and the final
    // report.
    const install =
      this.#installs.get(id) ??
      this.#install(id, options)
        .catch((error) => packFailure("PACK_INSTALL_FAILED", errorMessage(error)))
        .then((answer) => {
          // Removed before the report, so that a listener that hears the last phase no longer
          // finds the pack among the running ones.
          this.#installs.delete(id);
          if (!answer.ok) getLogger("runtime-packs").warn("%s: %s %s", id, answer.error, answer.detail ?? "");
          this.#report(id, answer.ok ? { phase: "installed" } : { phase: "failed", error: answer.error });
          return answer;
        });
    this.#installs.set(id, install);
    return install;
  }

  async #install(id: string, { force, repair }: InstallOptions): Promise<InstallAnswer> {
    const spec = packSpec(id);
    if (!spec) return packFailure("UNKNOWN_PACK");
    const present = presenceOf(spec);
    // A bundled pack is kept whatever the options are. Otherwise no options keep what is there,
    // repair keeps it only if its health check passes, and force never does. The check runs only
    // for repair without force.
    const isKept =
      present?.source === "bundled" || (!force && (!repair || (await checkRuntimePackHealth(id)).ok));
    if (present && isKept) return { ok: true, path: present.dir };
    const artifact = await findPackArtifact(this.#service, id);
    if (!artifact.ok) return artifact;
    // A step passes when its phase is new or 250 ms have gone by since the last one that passed.
    // Downloading at 0, 100 and 300 ms reports the first and the third; extracting at 310 ms
    // passes at once.
    let last = { phase: "", at: 0 };
    const report = (step: InstallStep) => {
      if (step.phase === last.phase && Date.now() - last.at < PROGRESS_EVERY_MS) return;
      last = { phase: step.phase, at: Date.now() };
      this.#report(id, step);
    };
    // Lets listeners see the start before the first bytes arrive.
    report({ phase: "downloading", writtenBytes: 0, totalBytes: artifact.size });
    return await installPack(spec, artifact, this.#service.proxyAwareFetch, report);
  }

  /** From every storage folder: an older copy would take its place. */
  async uninstallRuntimePack(id: string): Promise<{ readonly ok: true } | PackFailure> {
    if (!packSpec(id)) return packFailure("UNKNOWN_PACK");
    if (this.#installs.has(id)) return packFailure("PACK_BEING_INSTALLED");
    // Only folders with a record count, so a bundled pack or a program of the machine is answered
    // as not removable.
    const holders = storageFolders().filter((baseDir) => id in installRecordsIn(baseDir));
    if (holders.length === 0) return packFailure("PACK_NOT_REMOVABLE");
    for (const baseDir of holders) {
      // The record goes first: if deleting the folder then fails, what remains of it no longer
      // counts as an installed pack.
      writeInstallRecord(baseDir, id, undefined);
      await rm(packDirIn(baseDir, id), { recursive: true, force: true, maxRetries: 3 });
    }
    return { ok: true };
  }

  #report(id: string, step: InstallStep & { readonly error?: string }): void {
    this.publishRuntimePackProgress({ id, ...step, at: new Date().toISOString() });
  }
}

/**
 * A recorded or bundled pack wins, and the machine is searched only without one. Null means that
 * the pack is nowhere.
 */
function presenceOf(spec: PackSpec) {
  const entry = effectivePackEntry(spec.id);
  const dir = entry ? "" : baseProvidedPackDir(spec);
  return entry ?? (dir ? { source: "system", dir, version: "" } : null);
}
