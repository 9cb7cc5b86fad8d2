import { reportStartupProblem, StorageError, storageFailureOf } from "../base/index.ts";
import {
  blobStoreDir,
  legacySessionsBackupPath,
  messageDbPath,
  sessionMessagesDir,
  sessionMessagesImportedDir,
} from "../config/index.ts";
import {
  BlobStore,
  type CurrentSnapshot,
  createTaskStores,
  type Db,
  isDamage,
  LegacyTranscriptImporter,
  MessageStore,
  openOrReplaceMessageDatabase,
  RuntimeEventStore,
  type TaskStores,
  TurnInputStore,
} from "../store/index.ts";

/** The stores of the message database. They share one connection, so one transaction can hold them all. */
export interface SessionStores {
  readonly db: Db;
  readonly blobs: BlobStore;
  readonly messages: MessageStore;
  readonly events: RuntimeEventStore;
  readonly turnInputs: TurnInputStore;
  readonly tasks: TaskStores;
  readonly legacyTranscripts: LegacyTranscriptImporter;
  close(): void;
}

/** Opens the message database of the main process, which alone may judge what its last run left unfinished. */
export function openSessionStores(currentSnapshot: CurrentSnapshot): SessionStores {
  const file = messageDbPath();
  let db: Db | undefined;
  try {
    db = openOrReplaceMessageDatabase(file);
    return storesOver(db, currentSnapshot);
  } catch (error) {
    db?.close();
    // SQLite's own words don't say which file it is.
    throw storageFailureOf(error) && !isDamage(error) ? new StorageError(file, error) : error;
  }
}

function storesOver(db: Db, currentSnapshot: CurrentSnapshot): SessionStores {
  const turnInputs = new TurnInputStore(db, { currentSnapshot });
  turnInputs.markInterruptedDispatches();
  const blobs = new BlobStore(blobStoreDir());
  const messages = new MessageStore(db, blobs);
  return {
    db,
    blobs,
    messages,
    events: new RuntimeEventStore(db),
    turnInputs,
    tasks: createTaskStores(db),
    legacyTranscripts: new LegacyTranscriptImporter(
      messages,
      {
        transcriptsDir: sessionMessagesDir(),
        importedDir: sessionMessagesImportedDir(),
        sessionsBackup: legacySessionsBackupPath(),
      },
      (problem) => reportStartupProblem({ code: "FILE_NOT_MIGRATED", ...problem }),
    ),
    close() {
      messages.close();
      db.close();
    },
  };
}
