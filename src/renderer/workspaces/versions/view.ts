/*
 * Turns the state of the version dialog into lit-html templates and keeps none itself. The dialog
 * hands `versionDialogView` a scene of values and callbacks, from which come the summary, the
 * warnings and the history, whose open row holds the comparison and, inside it, the lines of one
 * file. A click goes back through the scene's callbacks, and its result is seen once the dialog
 * has changed its values and rendered again. `formatTime` and `notInVersion` also serve the
 * dialog's own messages.
 */
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import again from "lucide-static/icons/rotate-cw.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import type { VersionPreview, VersionStatus } from "../../../shared/channels/index.ts";
import type { FileComparison, WorkspaceVersion } from "../../../shared/records/index.ts";
import { drawWords, getDateLocale, icon, isolated, t, tellNames } from "../../base/index.ts";
import { changedLines, documentChangeElements } from "../../live-turn/index.ts";

const NAMED_FILES = 3;

/** A repository gives a version a subject, a snapshot has a reason. */
const REASONS: Record<string, string> = {
  "Workspace snapshot": "manual",
  "Snapshot before a task": "before",
  "Task completed snapshot": "task",
  "Snapshot before a rejection": "reject",
  "Restore point": "restore",
  "Restore workspace version": "restored",
  "Content that was lost": "lost",
};

/**
 * The drawing functions tell "no answer" from an answer by `typeof loaded === "string"`, so a
 * further state without data should be a string too.
 */
export type Loaded =
  | "loading"
  | "failed"
  | "damaged"
  | { status: VersionStatus; versions: readonly WorkspaceVersion[]; hasOlder: boolean };

/** A version that is held against the files as they are. */
export interface ComparedVersion {
  readonly id: string;
  /** Null until the answer is there. */
  readonly preview: VersionPreview | null;
  /** The file whose lines are on show. */
  readonly file: string;
  /**
   * Null while no file is open and while its lines are on the way. A request that failed arrives
   * as empty lists, which `lines` shows as a note.
   */
  readonly compared: FileComparison | null;
}

/**
 * The functions are handed on bare, as click handlers or taken out of the scene, so they can't
 * rely on `this`. Those used directly as handlers get the click event as their first argument, so
 * an optional parameter added to one of them would receive that event.
 */
export interface VersionScene {
  readonly name: string;
  readonly loaded: Loaded;
  readonly compared: ComparedVersion | null;
  /** "save", or the id of the version that is being brought back. */
  readonly working: string | null;
  close(): void;
  load(): void;
  save(): void;
  /** With `file`, only that one. */
  restore(version: WorkspaceVersion, file?: string): void;
  compare(version: WorkspaceVersion): void;
  showFile(file: string): void;
  showOlder(): void;
}

/**
 * An unreadable timestamp gives NaN, and `NaN > 0` is false, so it yields an empty string rather
 * than "Invalid Date". Zero and negative times do the same.
 */
export function formatTime(timestamp: number): string {
  const time = new Date(timestamp);
  return time.getTime() > 0
    ? time.toLocaleString(getDateLocale(), { dateStyle: "medium", timeStyle: "short" })
    : "";
}

/**
 * The save and restore buttons are only `aria-disabled` while something is working: they keep the
 * focus, but still fire clicks. The callbacks themselves must therefore turn a second call down.
 * The id of the heading is the one that the dialog's `aria-labelledby` points to.
 */
export function versionDialogView(scene: VersionScene) {
  const { loaded, working } = scene;
  return html`
    <header class="workspace-version-header">
      <div>
        <h2 id="workspaceVersionTitle" class="name-prompt-title">${t("workspaceVersion.title")}</h2>
        <p class="workspace-version-subtitle"><bdi>${drawWords(scene.name)}</bdi></p>
      </div>
      ${iconButton("workspace-version-close", cross, t("common.close"), scene.close)}
    </header>
    <div class="workspace-version-summary" aria-live="polite">${summary(loaded)}</div>
    <p class="workspace-version-guide">${t("workspaceVersion.guide")}</p>
    ${typeof loaded === "string" ? nothing : warning(loaded.status)}
    <div class="workspace-version-section-heading">
      <h3>${t("workspaceVersion.history")}</h3>
      ${iconButton("workspace-version-refresh", again, t("workspaceVersion.refresh"), scene.load)}
    </div>
    <div class="workspace-version-history">${history(scene)}</div>
    <footer class="name-prompt-actions">
      <button type="button" class="dialog-btn workspace-version-done" @click=${scene.close}>${t("common.close")}</button>
      <button type="button" class="dialog-btn dialog-btn--primary workspace-version-save"
        aria-disabled=${working !== null} @click=${scene.save}
        >${t(working === "save" ? "workspaceVersion.saving" : "workspaceVersion.save")}</button>
    </footer>`;
}

/**
 * `guard` with an empty list of dependencies builds the icon on the first drawing and keeps that
 * node afterwards. A button whose icon has to change could not use it this way.
 */
const iconButton = (className: string, drawing: string, label: string, run: () => void) =>
  html`<button type="button" class="icon-btn ${className}" title=${label} aria-label=${label} @click=${run}
    >${guard([], () => icon(drawing))}</button>`;

function summary(loaded: Loaded) {
  const lines = (mark: string, title: string, detail: string, count = "") => html`
    <span class="workspace-version-status-dot ${mark}"></span>
    <div>
      <p class="workspace-version-status-title">${t(`workspaceVersion.${title}`)}</p>
      <p class="workspace-version-status-detail">${detail}</p>
    </div>
    <span class="workspace-version-summary-count">${count}</span>`;
  if (loaded === "loading") return lines("", "loading", "");
  if (loaded === "failed") return lines("is-failed", "unavailable", t("workspaceVersion.tryAgain"));
  if (loaded === "damaged") return lines("is-failed", "unavailable", t("code.VERSION_HISTORY_DAMAGED"));
  const { mode, latest, protectedFileCount } = loaded.status;
  // This must come before the time is formatted, since a workspace without a version has no
  // `latest` to read it from.
  if (!latest) return lines("", "ready", t("workspaceVersion.noVersion"));
  const detail = t("workspaceVersion.latest", { time: formatTime(latest.timestamp) });
  return lines(
    `is-${mode}`,
    "protected",
    detail,
    t("workspaceVersion.fileCount", { count: protectedFileCount }),
  );
}

function warning({ unprotectedCount, unprotectedFiles, leftOut, unfinishedRestore }: VersionStatus) {
  const line = (text: string) => html`<p class="workspace-version-warning">${text}</p>`;
  // A restore that was left halfway takes the place of the other two warnings.
  if (unfinishedRestore) return line(t("workspaceVersion.unfinishedRestore"));
  // The count is passed beside the list because the list may be shorter: with a count of 5 and two
  // names, both names and an ellipsis are shown.
  const named = (text: string, count: number, files: readonly string[]) =>
    count > 0 ? line(t(text, { count, paths: namesOf(files, count) })) : nothing;
  const unprotected = unprotectedFiles.map(({ path }) => path);
  return html`
    ${named("workspaceVersion.unprotected", unprotectedCount, unprotected)}
    ${named("workspaceVersion.leftOut", leftOut.length, leftOut)}`;
}

/**
 * With four files and a count of 4, three are named and 4 > 3 adds the ellipsis. With three files
 * and a count of 3 nothing is added.
 */
function namesOf(files: readonly string[], count: number): string {
  const named = files.slice(0, NAMED_FILES).map(isolated);
  return [...named, ...(count > named.length ? ["…"] : [])].join(t("workspaceVersion.separator"));
}

function history(scene: VersionScene) {
  const { loaded } = scene;
  const note = (key: string) => html`<p class="workspace-version-note">${t(`workspaceVersion.${key}`)}</p>`;
  if (loaded === "loading") return note("loading");
  // "failed" and "damaged" share this note; the summary above tells them apart.
  if (typeof loaded === "string") return note("loadFailed");
  if (loaded.versions.length === 0) return note("historyEmpty");
  // Keyed by id, so a row keeps its elements when a new version comes in before it. The ids must
  // be unique in the list.
  const rows = repeat(
    loaded.versions,
    ({ id }) => id,
    (version) => row(scene, version),
  );
  if (!loaded.hasOlder) return rows;
  return html`${rows}<p class="workspace-version-note"><button type="button" class="dialog-btn"
    @click=${scene.showOlder}>${t("workspaceVersion.older")}</button></p>`;
}

/**
 * Restore and compare are wrapped in arrow functions so that the click event can't arrive as
 * `file`. The comparison follows the row as its next sibling, and the dialog finds both by
 * `aria-expanded="true"` to scroll them into view, so that order and attribute have to stay. An id
 * without a dash gives -1 + 1 = 0, and its first eight characters are shown.
 */
function row(scene: VersionScene, version: WorkspaceVersion) {
  const { working, compared, restore, compare } = scene;
  const { id, subject = "", request, files, timestamp } = version;
  // The record's own reason wins over its subject. Without one, the subject "Restore point" gives
  // "restore".
  const reason = version.reason ?? REASONS[subject] ?? "";
  // Only a reason listed in `REASONS` becomes a translation key, such as
  // `workspaceVersion.reason.restore`. Any other leaves the subject as it is.
  const kind = Object.values(REASONS).includes(reason) ? t(`workspaceVersion.reason.${reason}`) : subject;
  // Files come before the request. When either gives a text it is the title, and the kind moves to
  // the line below.
  const about = files ? namesOf(files, files.length) : request;
  // The ids of all snapshots begin alike.
  const shortId = id.slice(id.lastIndexOf("-") + 1).slice(0, 8);
  return html`<div class="workspace-version-row">
    <div class="workspace-version-row-info" id="version-${id}">
      <p>${about ? html`<bdi>${drawWords(about)}</bdi>` : kind || t("workspaceVersion.snapshot")}</p>
      <p class="workspace-version-row-meta"
        >${about ? `${kind} · ` : nothing}${formatTime(timestamp)} · <bdi>${shortId}</bdi></p>
    </div>
    <button type="button" class="dialog-btn workspace-version-compare" aria-describedby="version-${id}"
      aria-expanded=${compared?.id === id} @click=${() => compare(version)}
      >${t("workspaceVersion.compare")}</button>
    <button type="button" class="dialog-btn workspace-version-restore" aria-describedby="version-${id}"
      aria-disabled=${working !== null} @click=${() => restore(version)}
      >${t(working === id ? "workspaceVersion.restoring" : "workspaceVersion.restore")}</button>
  </div>
  ${compared?.id === id ? comparison(scene, version, compared) : nothing}`;
}

export const notInVersion = (files: readonly string[]): string =>
  t("code.NOT_IN_VERSION", { files: tellNames(files) });

/** What bringing the version back would do, file by file. */
function comparison(
  scene: VersionScene,
  version: WorkspaceVersion,
  { preview, file, compared }: ComparedVersion,
) {
  if (!preview) return html`<p class="workspace-version-note">${t("workspaceVersion.loading")}</p>`;
  const { files, total, stays } = preview;
  // Files that stay count as a difference too: with a total of 0 and two that stay, "same as now"
  // would be wrong.
  if (total + stays.length === 0)
    return html`<p class="workspace-version-note">${t("workspaceVersion.sameAsNow")}</p>`;
  // A file of kind "deleted" is one that bringing the version back removes, hence its other
  // button. `file` is "" when no file is open. With a total of 120 and 100 files listed, the last
  // entry speaks of 20 more.
  return html`<ul class="workspace-version-files">
    ${stays.length > 0 ? html`<li>${notInVersion(stays)}</li>` : nothing}
    ${files.map(({ path, kind }) => {
      const action = t(kind === "deleted" ? "workspaceVersion.removeFile" : "workspaceVersion.restoreFile");
      return html`<li>
        <button type="button" class="workspace-version-file" aria-expanded=${path === file}
          @click=${() => scene.showFile(path)}><bdi>${drawWords(path)}</bdi></button>
        <span class="workspace-version-row-meta">${t(`workspaceVersion.file.${kind}`)}</span>
        <button type="button" class="dialog-btn" aria-label=${`${action}: ${path}`}
          aria-disabled=${scene.working !== null} @click=${() => scene.restore(version, path)}
          >${action}</button>
        ${path === file && compared ? lines(compared) : nothing}
      </li>`;
    })}
    ${total > files.length ? html`<li>${t("workspaceVersion.moreFiles", { count: total - files.length })}</li>` : nothing}
  </ul>`;
}

const SHOWN_LINES = 300;
/**
 * The keys are the types of the diff lines, which also give each line its class.
 */
const MARKS = { add: "+", del: "−", ctx: " " };

function lines({ diff, changes }: FileComparison) {
  // Document changes take precedence over the line diff. `guard` compares the array by identity,
  // so the elements are built again only when another comparison arrives, not whenever the dialog
  // is drawn.
  if (changes.length > 0)
    return html`<div class="workspace-version-lines" dir="ltr" tabindex="0">${guard([changes], () =>
      documentChangeElements(changes),
    )}</div>`;
  // The limit counts what `changedLines` returns, not the lines of the whole diff.
  const near = changedLines(diff).slice(0, SHOWN_LINES);
  if (near.length === 0) return html`<p class="workspace-version-note">${t("workspaceVersion.noLines")}</p>`;
  return html`<div class="workspace-version-lines" dir="ltr" tabindex="0">${near.map(
    ({ type, content }) => html`<div class="is-${type}">${`${MARKS[type]} ${content}`}</div>`,
  )}</div>`;
}
