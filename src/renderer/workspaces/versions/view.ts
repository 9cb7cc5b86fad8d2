import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import again from "lucide-static/icons/rotate-cw.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import type { VersionStatus } from "../../../shared/channels/index.ts";
import type { WorkspaceVersion } from "../../../shared/records/index.ts";
import { getLocale, icon, isolated, t } from "../../base/index.ts";

const NAMED_FILES = 3;

/** A repository gives a version a subject, a snapshot has a reason. */
const REASONS: Record<string, string> = {
  "Workspace snapshot": "manual",
  "Task completed snapshot": "task",
  "Restore point": "restore",
  "Restore workspace version": "restored",
};

export type Loaded =
  "loading" | "failed" | "damaged" | { status: VersionStatus; versions: readonly WorkspaceVersion[] };

export interface VersionScene {
  readonly name: string;
  readonly loaded: Loaded;
  /** "save", or the id of the version that is being brought back. */
  readonly working: string | null;
  close(): void;
  load(): void;
  save(): void;
  restore(version: WorkspaceVersion): void;
}

export function formatTime(timestamp: number): string {
  const time = new Date(timestamp);
  return time.getTime() > 0
    ? time.toLocaleString(getLocale(), { dateStyle: "medium", timeStyle: "short" })
    : "";
}

export function versionDialogView(scene: VersionScene) {
  const { loaded, working } = scene;
  return html`
    <header class="workspace-version-header">
      <div>
        <h2 id="workspaceVersionTitle" class="name-prompt-title">${t("workspaceVersion.title")}</h2>
        <p class="workspace-version-subtitle"><bdi>${scene.name}</bdi></p>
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
  if (!latest) return lines("", "ready", t("workspaceVersion.noVersion"));
  const detail = t("workspaceVersion.latest", { time: formatTime(latest.timestamp) });
  return lines(
    `is-${mode}`,
    "protected",
    detail,
    t("workspaceVersion.fileCount", { count: protectedFileCount }),
  );
}

function warning({ unprotectedCount: count, unprotectedFiles, unfinishedRestore }: VersionStatus) {
  if (unfinishedRestore)
    return html`<p class="workspace-version-warning">${t("workspaceVersion.unfinishedRestore")}</p>`;
  if (count === 0) return nothing;
  const named = unprotectedFiles.slice(0, NAMED_FILES).map(({ path }) => isolated(path));
  const paths = [...named, ...(count > named.length ? ["…"] : [])].join(t("workspaceVersion.separator"));
  return html`<p class="workspace-version-warning">${t("workspaceVersion.unprotected", { count, paths })}</p>`;
}

function history(scene: VersionScene) {
  const { loaded } = scene;
  const note = (key: string) => html`<p class="workspace-version-note">${t(`workspaceVersion.${key}`)}</p>`;
  if (loaded === "loading") return note("loading");
  if (typeof loaded === "string") return note("loadFailed");
  if (loaded.versions.length === 0) return note("historyEmpty");
  return repeat(
    loaded.versions,
    ({ id }) => id,
    (version) => row(scene, version),
  );
}

function row({ working, restore }: VersionScene, version: WorkspaceVersion) {
  const { id, subject = "", timestamp } = version;
  const reason = version.reason ?? REASONS[subject] ?? "";
  const kind = Object.values(REASONS).includes(reason) ? t(`workspaceVersion.reason.${reason}`) : subject;
  // The ids of all snapshots begin alike.
  const shortId = id.slice(id.lastIndexOf("-") + 1).slice(0, 8);
  return html`<div class="workspace-version-row">
    <div class="workspace-version-row-info" id="version-${id}">
      <p>${kind || t("workspaceVersion.snapshot")}</p>
      <p class="workspace-version-row-meta">${formatTime(timestamp)} · <bdi>${shortId}</bdi></p>
    </div>
    <button type="button" class="dialog-btn workspace-version-restore" aria-describedby="version-${id}"
      aria-disabled=${working !== null} @click=${() => restore(version)}
      >${t(working === id ? "workspaceVersion.restoring" : "workspaceVersion.restore")}</button>
  </div>`;
}
