import "./versions.css";
import { render } from "lit-html";
import type { Refusal, RestoredVersion, VersionPreview } from "../../../shared/channels/index.ts";
import type { SavedVersion, WorkspaceVersion } from "../../../shared/records/index.ts";
import {
  client,
  confirmDialog,
  createLatest,
  el,
  isolated,
  openLayer,
  type ProjectSummary,
  refusalSentence,
  showToast,
  store,
  t,
  tellNames,
} from "../../base/index.ts";
import { attempt, tellFailure } from "../context.ts";
import { type ComparedVersion, formatTime, type Loaded, notInVersion, versionDialogView } from "./view.ts";

const SAVE_FAILED = "workspaceVersion.saveFailed";
const FIRST_LISTED = 50;
const RESTORE_FAILED = "workspaceVersion.restoreFailed";

/** What has been lost is listed among the versions that hold the whole workspace. */
const isWhole = ({ files }: WorkspaceVersion): boolean => !files;

/** The tree then asks anew how the workspace stands. */
export function tellVersionsChanged(projectId: string): void {
  dispatchEvent(new CustomEvent("workspace-version-changed", { detail: { projectId } }));
}

/** A layer of its own rather than `openDialog`: it stays open beneath the question that it asks. */
export function showWorkspaceVersionDialog({
  id: projectId,
  name,
}: Pick<ProjectSummary, "id" | "name">): void {
  const overlay = el("section", "modal-panel workspace-version-panel tells-by-toast", {
    "data-project-id": projectId,
  });
  const card = el("div", "modal-card workspace-version-card", {
    role: "dialog",
    "aria-modal": "true",
    "aria-labelledby": "workspaceVersionTitle",
    tabindex: -1,
  });
  const loads = createLatest();
  let loaded: Loaded = "loading";
  let working: string | null = null;
  let isAsking = false;
  let listed = FIRST_LISTED;
  let compared: ComparedVersion | null = null;

  const draw = () =>
    render(
      versionDialogView({
        ...{ name, loaded, compared, working },
        ...{ close, load, save, restore, compare, showFile, showOlder },
      }),
      card,
    );

  function close(): void {
    layer.close();
    overlay.remove();
  }

  /** What is shown stays until the new answer is there, so that nothing jumps. */
  async function load(): Promise<void> {
    const isCurrent = loads.begin();
    const [status, history] = await Promise.all([
      client.getProjectVersionStatus(projectId),
      client.getProjectVersionHistory(projectId, listed),
    ]).catch(() => []);
    if (!isCurrent()) return;
    const isDamaged = [status, history].some(
      (one) => one?.ok === false && one.error === "VERSION_HISTORY_DAMAGED",
    );
    if (status?.ok && history?.ok)
      loaded = {
        ...{ status, versions: history.versions },
        hasOlder: history.versions.filter(isWhole).length === listed,
      };
    else loaded = isDamaged ? "damaged" : "failed";
    draw();
  }

  function showOlder(): void {
    listed *= 4;
    void load();
  }

  async function change<Done extends { ok: true }>(
    what: string,
    request: () => Promise<Done | Refusal>,
    done: (answer: Done) => string,
    failed: string,
  ) {
    working = what;
    draw();
    await attempt(failed, async () => {
      const answer = await request();
      if (answer.ok) showToast(t(done(answer)), "success");
      else tellRefusal(failed, answer);
    });
    working = null;
    compared = null;
    draw();
    // Also a restore that failed has left its restore point.
    tellVersionsChanged(projectId);
    await load();
  }

  async function save(): Promise<void> {
    if (working) return;
    const latest = typeof loaded === "string" ? undefined : loaded.versions.find(isWhole)?.id;
    const request = () => client.saveProjectVersion(projectId);
    // Where nothing has changed no version is added, and the answer is the latest one.
    const done = ({ version }: { ok: true } & SavedVersion) =>
      version.id === latest ? "workspaceVersion.unchanged" : "workspaceVersion.saved";
    await change("save", request, done, SAVE_FAILED);
  }

  /** What opens below the visible part would seem not to have opened. */
  const showWhole = (part: string) => card.querySelector(part)?.scrollIntoView({ block: "nearest" });

  /** A second click closes it again. */
  async function compare({ id }: WorkspaceVersion): Promise<void> {
    const asked: ComparedVersion | null =
      compared?.id === id ? null : { id, preview: null, file: "", compared: null };
    compared = asked;
    draw();
    if (!asked) return;
    const preview = await client.getProjectVersionPreview(projectId, id).catch(() => null);
    if (compared !== asked) return;
    compared = preview?.ok ? { ...asked, preview } : null;
    if (!preview?.ok) showToast(t("workspaceVersion.loadFailed"), "error");
    draw();
    const row = '.workspace-version-row:has([aria-expanded="true"])';
    showWhole(`${row} + *`);
    showWhole(row);
  }

  async function showFile(file: string): Promise<void> {
    if (!compared) return;
    const asked = { ...compared, file: compared.file === file ? "" : file, compared: null };
    compared = asked;
    draw();
    if (!asked.file) return;
    const answer = await client.compareProjectVersionFile(projectId, asked.id, file).catch(() => null);
    if (compared !== asked) return;
    compared = { ...asked, compared: answer?.ok ? answer : { diff: [], changes: [] } };
    draw();
    showWhole('.workspace-version-files li:has([aria-expanded="true"])');
  }

  async function restore(version: WorkspaceVersion, file = ""): Promise<void> {
    if (working || isAsking) return;
    isAsking = true;
    await attempt(RESTORE_FAILED, async () => {
      const preview = await client.getProjectVersionPreview(projectId, version.id);
      if (!preview.ok) return tellRefusal(RESTORE_FAILED, preview);
      if (!layer.isOpen) return;
      const time = formatTime(version.timestamp);
      const isRemoved = preview.files.some(({ path, kind }) => path === file && kind === "deleted");
      const fileAction = isRemoved ? "removeFile" : "restoreFile";
      const message = [
        file
          ? t(`workspaceVersion.${fileAction}Message`, { time, file })
          : t("workspaceVersion.restoreMessage", { time }),
        ...(file ? [] : impactOf(preview)),
        ...(!file && preview.stays.length > 0 ? [`\n\n${notInVersion(preview.stays)}`] : []),
        ...(preview.truncated ? [`\n\n${t("workspaceVersion.restoreImpactTruncated")}`] : []),
      ];
      const title = t(file ? `workspaceVersion.${fileAction}Title` : "workspaceVersion.restoreTitle");
      const confirmText = t(`workspaceVersion.${isRemoved ? fileAction : "restore"}`);
      if (!(await confirmDialog({ title, message, danger: true, confirmText }))) return;
      const request = () => client.restoreProjectVersion(projectId, version.id, file);
      const done = (answer: { ok: true } & RestoredVersion) => {
        tellLeft(answer);
        return file ? "workspaceVersion.fileRestored" : "workspaceVersion.restored";
      };
      await change(version.id, request, done, RESTORE_FAILED);
    });
    isAsking = false;
  }

  draw();
  overlay.append(card);
  document.body.append(overlay);
  const layer = openLayer({ element: card, modal: true, onDismiss: close });
  card.querySelector("button")?.focus();
  void load();
}

/** The files by what becomes of them. Those that go are all named, and stand first. */
function impactOf({ files, counts, removed }: VersionPreview): (string | Node)[] {
  return (["deleted", "modified", "added"] as const).flatMap((kind) => {
    const count = counts[kind];
    if (count === 0) return [];
    const paths =
      kind === "deleted" ? removed : files.filter((one) => one.kind === kind).map(({ path }) => path);
    const more = count - paths.length;
    const lines = [
      ...(kind === "deleted" ? [t("workspaceVersion.restoreImpact.getBack")] : []),
      ...paths.map(isolated),
      ...(more > 0 ? [t("workspaceVersion.moreFiles", { count: more })] : []),
    ];
    const heading = t(`workspaceVersion.restoreImpact.${kind}`, { count });
    return ["\n\n", el("strong", "", { textContent: heading }), `\n${lines.join("\n")}`];
  });
}

/** What didn't go back with the rest, and what was too large to be kept in a version. */
function tellLeft({ inUse, changedSince, stays, keptBeside }: RestoredVersion): void {
  if (stays.length > 0) tellHere(notInVersion(stays));
  if (keptBeside.length > 0)
    tellHere(t("workspaceVersion.keptBeside", { files: tellNames(keptBeside) }), "info");
  if (inUse.length > 0) tellHere(t("code.FILE_IN_USE", { files: tellNames(inUse) }));
  if (changedSince.length > 0) tellHere(t("code.FILE_CHANGED_SINCE", { files: tellNames(changedSince) }));
}

/** Stays until it is closed, and names files of this workspace, so it is not shown over another one. */
function tellHere(text: string, kind: "warning" | "info" = "warning"): void {
  const toast = showToast(text, kind, 0);
  const workspace = store.get("activeProjectId");
  const stop = store.on("activeProjectId", (shown) => {
    toast.hidden = shown !== workspace;
    if (!toast.isConnected) stop();
  });
}

/** Undoes a "Reject" of these files, which the version has as they were. Not `ok` when one may try again. */
export async function undoReject(
  projectId: string,
  paths: readonly string[],
  revision: string,
): Promise<{ ok: boolean }> {
  let isDone = false;
  await attempt(RESTORE_FAILED, async () => {
    const answer = await client.undoReject(projectId, revision, paths);
    if (answer.ok) {
      tellLeft(answer);
      showToast(t("workspaceVersion.restored"), "success");
      tellVersionsChanged(projectId);
    } else tellRefusal(RESTORE_FAILED, answer);
    // Another try would find the same.
    isDone = answer.ok || answer.error === "FILE_CHANGED_SINCE";
  });
  return { ok: isDone };
}

function tellRefusal(failed: string, refusal: Refusal): void {
  if (["WORKSPACE_BUSY", "WORKSPACE_VERSION_BUSY"].includes(refusal.error))
    showToast(t("workspaceVersion.busy"));
  // Stays until it is read: the folder is now a mixture of two states.
  else if (refusal.error === "VERSION_RESTORE_ROLLBACK_FAILED")
    showToast(t("workspaceVersion.restoreRecoveryFailed"), "error", 0);
  // So do these: the file may look like what was to come back.
  else if (["FILE_CHANGED_SINCE", "NOT_IN_VERSION"].includes(refusal.error))
    showToast(refusalSentence(refusal), "warning", 0);
  else tellFailure(failed, refusal);
}
