/*
 * Answers the page's calls to export a workspace as a pack, to inspect and import one, and to
 * list, install, open and uninstall workspace apps. The parsers handed to `serve` shape the
 * arguments, a dialog asks for a path where one is needed, and the workspace module does the work.
 * A closed dialog for a pack or an import folder ends the call as canceled, while a failure in
 * work wrapped by `answering` becomes a refusal with a cause. Nothing is kept here between calls.
 */
import { z } from "zod";
import { assistantMembers, type Canceled, type Refusal } from "../../shared/channels/index.ts";
import { errorCode, errorMessage, getLogger, storageFailureOf } from "../base/index.ts";
import {
  type AppNeighbours,
  exportWorkspacePack,
  importWorkspacePackagePath,
  inspectWorkspacePackage,
  installWorkspaceApp,
  listWorkspaceApps,
  openInstalledApp,
  PACK_SUFFIX,
  previewExport,
  safeFolderName,
  uninstallApp,
} from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { dialogTexts } from "./dialog-texts.ts";
import { fields, flag, publish, record, serve, text, unread } from "./serve.ts";

type Shell = ChannelContext["shell"];

const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const CANCELED: Canceled = { ok: false, canceled: true };
/** The codes of the page's sentences, where the failure's own would say too little or the wrong thing. */
const CAUSES: Readonly<Record<string, string>> = {
  BUSY: "TURN_RUNNING",
  UNSAFE_PATH: "ARCHIVE_UNSAFE",
  SIGNATURE_MISSING: "APP_UNTRUSTED",
  SIGNATURE_INVALID: "APP_UNTRUSTED",
};
const members = assistantMembers;
const log = getLogger("packs");

/**
 * Either list may be missing from the request and then counts as empty.
 */
const exportOptions = fields({
  includeCharacterWorlds: flag,
  includeWorkspaceSkills: flag,
  includePrivateFiles: flag,
  leftOutGroups: z.array(z.string()).default([]),
  selectedScheduledTaskIds: z.array(z.string()).default([]),
});
/**
 * `chooseTarget` is true unless the page says otherwise, so an empty `targetParent` leads to the
 * folder dialog by default.
 */
const importRequest = fields({
  filePath: text,
  targetParent: text,
  chooseTarget: z.boolean().default(true),
  selectedAutomationIndexes: z.array(z.number()).default([]),
});

export function registerWorkspaceExportHandlers(shell: Shell, neighbours: AppNeighbours): void {
  const { channels, dialogs, system } = shell;
  serve(channels, members.exportPackPreview, [text, exportOptions]).with(async (projectId, options) => {
    const project = neighbours.projects.find(projectId);
    return project ? { ok: true, ...(await previewExport(neighbours, project, options)) } : NOT_FOUND;
  });
  serve(channels, members.exportPack, [text, exportOptions]).with(async (projectId, options) => {
    const project = neighbours.projects.find(projectId);
    if (!project) return NOT_FOUND;
    const defaultPath = safeFolderName([project.name], "workspace") + PACK_SUFFIX;
    const filePath = await dialogs.save({
      ...dialogTexts().exportPack,
      defaultPath,
      filters: [packFilter()],
    });
    if (!filePath) return CANCELED;
    const onProgress = progressOf(shell, projectId);
    return answering(async () => {
      const written = await exportWorkspacePack(neighbours, project, { ...options, filePath, onProgress });
      // Not awaited: the pack is written by now, so a failure to show it costs a line in the log
      // and not the answer. Without the catch the rejection would go unhandled.
      system.revealPath(filePath).catch((error) => log.warn("pack not shown: %s", errorMessage(error)));
      return { ok: true, ...written } as const;
    });
  });
}

export function registerWorkspaceImportHandlers(shell: Shell, neighbours: AppNeighbours): void {
  const { channels, dialogs } = shell;
  const inspect = (filePath: string) => inspectWorkspacePackage(filePath, neighbours.tasks);
  serve(channels, members.inspectWorkspacePackage, [text]).with(inspect);
  serve(channels, members.pickWorkspacePackage, []).with(async () => {
    const filters = [packFilter(), { name: "All Files", kind: "all" as const, extensions: ["*"] }];
    // Null and an empty list both leave `file` undefined, which counts as canceled.
    const [file] =
      (await dialogs.open({ ...dialogTexts().pickPack, files: true, folders: false, filters })) ?? [];
    return file ? inspect(file) : CANCELED;
  });
  serve(channels, members.importWorkspacePackagePath, [importRequest]).with(async (request) => {
    const given = request.targetParent.trim();
    // A given folder is used without asking. With the default `chooseTarget`, a `targetParent` of
    // two blanks trims to "" and opens the dialog; with `chooseTarget` false the empty string
    // itself goes on to the import.
    const targetParent = given || !request.chooseTarget ? given : await chooseFolder(shell, "importPack");
    // Compared with null and not tested for truth, because the empty string is an allowed value
    // here.
    if (targetParent === null) return CANCELED;
    const onProgress = progressOf(shell, request.filePath);
    return answering(() => importWorkspacePackagePath(neighbours, { ...request, targetParent }, onProgress));
  });
}

export function registerWorkspaceAppHandlers(shell: Shell, neighbours: AppNeighbours): void {
  const { channels } = shell;
  // `id` goes first and `appId` steps in when it is empty: an empty `id` with an `appId` of 42
  // gives "42".
  const oneApp = [
    fields({ id: text, appId: unread }).transform(({ id, appId }) => (id || String(appId ?? "")).trim()),
  ] as const;
  serve(channels, members.listWorkspaceApps, []).with(() => listWorkspaceApps(neighbours));
  // The install asks for the folder itself through the callback, since it is the one to tell
  // whether this is an update and which path to start from.
  serve(channels, members.installWorkspaceApp, [record]).with((app) =>
    answering(() =>
      installWorkspaceApp(neighbours, app, ({ defaultPath, isUpdate }) =>
        chooseFolder(shell, isUpdate ? "updateApp" : "installApp", { defaultPath }),
      ),
    ),
  );
  serve(channels, members.openInstalledWorkspaceApp, oneApp).with((id) => openInstalledApp(neighbours, id));
  serve(channels, members.uninstallWorkspaceApp, oneApp).with((id) =>
    answering(() => uninstallApp(neighbours, id)),
  );
}

type FolderDialog = "importPack" | "installApp" | "updateApp";

const packFilter = () => ({ ...dialogTexts().packFilter, extensions: ["zip"] });

/**
 * The first chosen folder, or null if there is none. `start` is spread after the texts, so its
 * `defaultPath` wins.
 */
async function chooseFolder({ dialogs }: Shell, dialog: FolderDialog, start?: { defaultPath: string }) {
  return (
    (await dialogs.open({ ...dialogTexts()[dialog], ...start, files: false, folders: true }))?.[0] ?? null
  );
}

/**
 * Exports publish under the project's id, imports under the path of the pack.
 */
const progressOf = (shell: Shell, subject: string) => (percent: number) =>
  publish(shell.channels, members.onWorkspacePackProgress, { subject, percent });

/** `error` is the failure's message, which may name a path beside the code. The page goes by `cause`. */
async function answering<Answer>(work: () => Promise<Answer>): Promise<Answer | Refusal> {
  try {
    // The await is needed: a bare return would leave the try block before the promise settles, and
    // a rejection would miss the catch.
    return await work();
  } catch (error) {
    log.warn("%s", errorMessage(error));
    // A storage failure goes before the error's own code. BUSY then reaches the page as
    // TURN_RUNNING, while a code without an entry in CAUSES stays as it is.
    const code = storageFailureOf(error) ?? errorCode(error);
    return { ok: false, error: errorMessage(error), params: { cause: CAUSES[code] ?? code } };
  }
}
