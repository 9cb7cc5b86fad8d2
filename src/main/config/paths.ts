import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { DOCUMENT_QUERY_FOLDER } from "../../shared/document-query/index.ts";
import { OPEN_CHANGES_FOLDER, PROJECTS_FILE } from "../../shared/engine-plugins/index.ts";
import { type BaseFolder, hostFacts } from "./host.ts";

/** The environment variable that moves each base folder. */
export const ENV_KEYS: Record<BaseFolder, string> = {
  userData: "TOVIX_USER_DATA_DIR",
  home: "TOVIX_HOME",
  documents: "TOVIX_DOCUMENTS_DIR",
};

const boundPaths: Partial<Record<BaseFolder, string>> = {};

/** Fixes base folders at start-up; a later call replaces only the ones that it names. */
export function bindRuntimePaths(paths: Partial<Record<BaseFolder, string>>): void {
  Object.assign(boundPaths, paths);
}

const findBasePath = (name: BaseFolder) =>
  process.env[ENV_KEYS[name]] || boundPaths[name] || hostFacts()?.folder(name);

/** Never guesses: a wrong folder would hide the user's data, so an unknown one is an error. */
function resolveBasePath(name: BaseFolder): string {
  const folder = findBasePath(name);
  if (folder) return folder;
  throw new Error(
    `config: base path "${name}" is unavailable — call bindRuntimePaths() at startup or set ${ENV_KEYS[name]}.`,
  );
}

export function userDataPath(...segments: string[]): string {
  return path.join(resolveBasePath("userData"), ...segments);
}

export function userHome(): string {
  return resolveBasePath("home");
}

/** Where users keep their files: the documents may lie on another disk. */
export const userFolders = (): string[] => [userHome(), findBasePath("documents") ?? ""].filter(Boolean);

/** For a program that works with the same folders. */
export const folderVariables = (): NodeJS.ProcessEnv =>
  Object.fromEntries(
    (["userData", "home", "documents"] as const).map((name) => [ENV_KEYS[name], findBasePath(name)]),
  );

export function defaultWorkspacePath(): string {
  return path.join(resolveBasePath(process.platform === "win32" ? "documents" : "home"), "Tovix Workbench");
}

/**
 * Conversation ids come from index files, merged folders and database rows, and the folders named after
 * them are later removed whole: an id that is more than one plain path component must never get that far.
 */
function sessionFolder(parent: string, sessionId: string): string {
  const plain =
    typeof sessionId === "string" &&
    sessionId !== "" &&
    sessionId !== "." &&
    sessionId !== ".." &&
    !/[/\\\0]/.test(sessionId) &&
    !(process.platform === "win32" && /[:*?"<>|]|[. ]$/.test(sessionId));
  if (!plain)
    throw new Error(`config: ${JSON.stringify(sessionId)} is no conversation id that can name a folder.`);
  return userDataPath(parent, sessionId);
}

export const sessionsConfigPath = () => userDataPath("sessions.json");
export const legacySessionsBackupPath = () => userDataPath("sessions.legacy-backup.json");
export const sessionsIndexPath = () => userDataPath("sessions-index.json");
export const deletedSessionsPath = () => userDataPath("deleted-sessions.json");
export const projectsConfigPath = () => userDataPath(PROJECTS_FILE);
export const sessionMessagesDir = () => userDataPath("session-messages");
export const sessionMessagesImportedDir = () => userDataPath("session-messages.imported");
export const messageDbPath = () => userDataPath("messages.db");
export const blobStoreDir = () => userDataPath("blobs");
export const sessionSummariesDir = () => userDataPath("session-summaries");
export const sessionGuideDir = (sessionId: string) => sessionFolder("session-guides", sessionId);
/** Apart from the guide, which commands may read. */
export const openChangesPath = (sessionId: string) => `${sessionFolder(OPEN_CHANGES_FOLDER, sessionId)}.json`;
export const opencodeSessionsDir = () => userDataPath("opencode-sessions");
export const opencodeSessionDir = (sessionId: string) => sessionFolder("opencode-sessions", sessionId);
export const opencodeSharedDir = () => userDataPath("opencode-shared");
export const opencodeDbPath = () => userDataPath("opencode-shared", "opencode.db");
export const agentBinDir = () => userDataPath(OPEN_DATA.engineProgram);
export const agentConfigDir = () => userDataPath("tovix-config");
export const agentGuidePath = () => userDataPath("tovix-config", "AGENT.md");
export const mcpConfigPath = () => userDataPath("mcp-active.json");
/** Holds the whole texts of attached documents. */
export const documentTextsDir = () => userDataPath(DOCUMENT_QUERY_FOLDER, "texts");
export const fileStagingDir = () => userDataPath(OPEN_DATA.attachments);
export const ownFilesPath = () => userDataPath("own-files.json");
export const ownWorkPath = () => userDataPath("own-work.json");
export const filesBeforeJobsPath = () => userDataPath("files-before-jobs.json");
export const fileMakersPath = () => userDataPath("file-makers.json");
export const uncomparedTurnsPath = () => userDataPath("uncompared-turns.json");
export const attachmentCopiesPath = () => userDataPath("attachment-copies.json");
export const scheduledTasksPath = () => userDataPath("scheduled-tasks.json");
export const scheduledTasksDbPath = () => userDataPath("scheduled-tasks.db");
export const longTaskDbPath = () => userDataPath("long-tasks.db");
export const longTaskSecretPath = () => userDataPath("long-task-scope.key");
export const legalKnowledgePackRoot = () => userDataPath("legal-kb");
