import path from "node:path";
import type { BlobStore, Db } from "../../store/index.ts";
import { CharacterAuthoringService } from "../authoring/index.ts";
import { bindingProjections } from "../binding/index.ts";
import { isLongCard } from "../compile/index.ts";
import {
  CharacterDestinationWriter,
  DialogDestinationBroker,
  ReferenceDestinationBroker,
} from "../destination/index.ts";
import { CharacterImportWorkerPool, CharacterSourceAuthority } from "../import/index.ts";
import { CharacterWorldsRepository } from "../library/index.ts";
import { readPolicy } from "../limits/index.ts";
import { CharacterPreviewStore } from "../previews/index.ts";
import { CharacterWorldsRuntime } from "../turn/index.ts";
import { CharacterWorldsService } from "./character-worlds-service.ts";
import { inspectionOf } from "./inspection.ts";

/** The most that is allowed: a network drive or a slow stick may need it. */
const EXPORT_STEP_MS = 30_000;

/* A turn needs neither, and both bring the catalogue's texts. */
const loadCatalogue = () => import("../catalogue/index.ts");
const loadPack = () => import("../pack/index.ts");

export interface CharacterWorldsNeeds {
  readonly stores: { readonly db: Db; readonly blobs: BlobStore };
  /** A path that the page names must lie below it. */
  readonly homeFolder: string;
  /** Holds the built scripts of the import worker and of the export's helper process. */
  readonly scriptsDir: string;
  resolveOwnerScope(): string | null;
  /** The feature's block of the signed configuration. */
  readRollout(): unknown;
  /** Of the interface: the dates in a card are written in it. */
  getLocale(): string;
}

export type CharacterWorlds = ReturnType<typeof openCharacterWorlds>;

/** Starts no thread and no process: the first import or export does. `service.close` ends them. */
export function openCharacterWorlds(needs: CharacterWorldsNeeds) {
  const { resolveOwnerScope } = needs;
  const helperFile = path.join(needs.scriptsDir, "destination-broker-helper.js");
  const repository = new CharacterWorldsRepository(needs.stores);
  const service = new CharacterWorldsService({
    repository,
    resolveOwnerScope,
    sourceAuthority: new CharacterSourceAuthority({ roots: [needs.homeFolder] }),
    workerPool: new CharacterImportWorkerPool({
      workerFile: path.join(needs.scriptsDir, "import-worker.js"),
    }),
    destinationWriter: new CharacterDestinationWriter({
      broker: new DialogDestinationBroker({
        createBroker: (approvedParent) =>
          new ReferenceDestinationBroker({ approvedParent, helperFile, requestTimeoutMs: EXPORT_STEP_MS }),
      }),
      ownsBroker: true,
      reserveTimeoutMs: EXPORT_STEP_MS,
      commitTimeoutMs: EXPORT_STEP_MS,
    }),
  });
  const policy = () => readPolicy(needs.readRollout);
  const authoring = new CharacterAuthoringService({ repository, resolveOwnerScope });
  const previews = new CharacterPreviewStore(repository);
  return {
    service,
    authoring,
    previews,
    runtime: new CharacterWorldsRuntime(repository, policy, needs.getLocale),
    repository,
    resolveOwnerScope,
    policy,
    isLongCard,
    loadCatalogue,
    loadPack,
    ...inspectionOf(repository),
    ...bindingProjections(repository.characters.rows),
  };
}
