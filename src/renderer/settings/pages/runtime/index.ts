/*
 * Shows the runtime packs, the folder that holds them and the result of a health check. Two stores
 * keep the packs and the location, while the activities and the health result live only in this
 * view and are joined to them when drawing. Progress events and health checks write the
 * activities; requests that change a pack or the folder end by refreshing both stores.
 */
import { html, nothing } from "lit-html";
import packageIcon from "lucide-static/icons/package.svg?raw";
import type {
  Canceled,
  IpcResult,
  RuntimePack,
  RuntimePackLocation,
} from "../../../../shared/channels/index.ts";
import { client, showToast, t } from "../../../base/index.ts";
import { button, lead, note, type Status, statusLine } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createStored } from "../../sheet/stored.ts";
import { drawPack, failureText, type PackActivity } from "./pack-row.ts";
import "./texts/index.ts";

export const runtimePage: SettingsPage = { id: "runtime", group: "assistant", icon: packageIcon, create };

function create(context: PageContext): PageView {
  const packs = createStored<{ packs: RuntimePack[] }>(context, client.listRuntimePacks);
  const location = createStored<RuntimePackLocation>(context, client.getRuntimePackLocation);
  // Keyed by pack id. An entry is replaced whole, so an empty object clears both the progress and
  // the fault.
  const activities = new Map<string, PackActivity>();
  let health: Status | "checking" | null = null;
  const refresh = () => Promise.all([packs.refresh(), location.refresh()]);

  // Also of installs that a turn or the model has started.
  client.onRuntimePackProgress((progress) => {
    // Both final phases empty the entry and read the list again, since the stored pack may have
    // changed. Other phases only need a redraw.
    const isOver = ["installed", "failed"].includes(progress.phase);
    activities.set(progress.id, isOver ? {} : { progress });
    if (isOver) void packs.refresh();
    else context.redraw();
  });

  // Receives a request that is already under way. A cancelled one gives no toast, but it refreshes
  // like a success or a failure does.
  async function change(request: Promise<IpcResult | Canceled>, name = ""): Promise<void> {
    const answer = await request;
    if (!answer.ok && !answer.canceled) showToast(failureText(answer.error, name));
    await refresh();
  }

  function install({ id, label }: RuntimePack): Promise<void> {
    // Fills the time until the first progress event. Without byte counts the row shows a busy
    // button with the general installing text, and a fault found earlier disappears.
    activities.set(id, { progress: { phase: "downloading" } });
    context.redraw();
    return change(client.installRuntimePack({ id, repair: true }), label);
  }

  async function checkHealth(): Promise<void> {
    health = "checking";
    context.redraw();
    const answer = await client.checkRuntimePackHealth();
    // An answer without packs leaves the activities as they are and leads to the verdict
    // "unknown".
    const checked = "packs" in answer ? answer : null;
    // A pack with progress is passed over, because a new entry would wipe that progress. The
    // status "not_installed" does not count as a fault, even when ok is false.
    for (const { id, ok, status, error = "" } of checked?.packs ?? [])
      if (!activities.get(id)?.progress)
        activities.set(id, ok || status === "not_installed" ? {} : { fault: error });
    // The base outranks the packs: if checked.ok and base.ok are both false the verdict is "base";
    // if only checked.ok is false it is "packs".
    const verdict = !checked ? "unknown" : checked.ok ? "ok" : checked.base.ok ? "packs" : "base";
    // The text is a function, so it is translated when it is called and not fixed at the time of
    // the check.
    health = { kind: answer.ok ? "success" : "error", text: () => t(`settings.runtime.health.${verdict}`) };
    context.redraw();
  }

  // A pack with needsPython set is listed only once it is installed; the others are listed either
  // way.
  const drawPacks = ({ packs: all }: { packs: RuntimePack[] }) =>
    html`<div id="runtimePackList" class="settings-card">${all
      .filter(({ installed, needsPython }) => installed || !needsPython)
      .map((pack) =>
        drawPack(pack, activities.get(pack.id) ?? {}, {
          install: () => install(pack),
          uninstall: () => change(client.uninstallRuntimePack(pack.id), pack.label),
        }),
      )}</div>`;

  const drawLocation = ({ root, fallbackRoots = [] }: RuntimePackLocation) =>
    html`<div class="settings-card"><div class="settings-row">
      <div>
        <span class="settings-row-name">${t("settings.runtime.location")}</span>
        <p class="settings-note"><bdi id="runtimePackLocationValue" dir="ltr">${root}</bdi></p>
        ${fallbackRoots.length > 0 ? note(t("settings.runtime.fallbacks", { folders: fallbackRoots.join(", ") })) : nothing}
      </div>
      <div class="settings-actions">
        ${button({ id: "runtimePacksChooseLocationBtn", label: t("settings.runtime.chooseLocation"), onClick: () => change(client.chooseRuntimePackLocation()) })}
        ${button({ id: "runtimePacksResetLocationBtn", label: t("settings.runtime.resetLocation"), look: "plain", onClick: () => change(client.resetRuntimePackLocation()) })}
      </div>
    </div></div>`;

  return {
    refresh,
    // While a check runs, the busy button stands for it and the status line gets null. The
    // location card is left out until its store has a value.
    draw: () => html`${lead(t("settings.runtime.hint"))}${packs.draw(drawPacks)}
      <div class="settings-actions">
        ${button({ id: "runtimePacksHealthBtn", label: t("settings.runtime.health.check"), busy: health === "checking", onClick: checkHealth })}
        ${button({ id: "runtimePacksRefreshBtn", label: t("settings.runtime.refresh"), look: "plain", onClick: refresh })}
      </div>
      ${statusLine("runtimePackHealthStatus", health === "checking" ? null : health)}
      ${location.value ? drawLocation(location.value) : nothing}`,
  };
}
