/*
 * Lets the user pick the permission mode that applies everywhere. A choice passes a check for a
 * busy session, then, for the mode "full", a confirmation, and only after that goes to the client.
 * The answer is handed to the store, and the select and the card that explains the modes are both
 * drawn from what is stored.
 */
import { html } from "lit-html";
import shield from "lucide-static/icons/shield.svg?raw";
import type { PermissionOverview } from "../../../../shared/channels/index.ts";
import { client, showToast, t, tPermission, tPermissionDesc } from "../../../base/index.ts";
import { confirmBypassPermission } from "../../../composer/index.ts";
import { note, row, select } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { changeRefusedText } from "../../sheet/refusals.ts";
import { createStored, refuseWhileBusy } from "../../sheet/stored.ts";
import "./texts/index.ts";

export const permissionPage: SettingsPage = { id: "permission", group: "assistant", icon: shield, create };

function create(context: PageContext): PageView {
  const stored = createStored<PermissionOverview>(context, client.listPermissions);

  async function onChange(modeId: string): Promise<void> {
    if (refuseWhileBusy(context, "toast.permissionBusySession")) return;
    // Declining sends nothing. The redraw is needed because the browser has by then moved the
    // select to "full", while the stored mode has not changed.
    if (modeId === "full" && !(await confirmBypassPermission())) return context.redraw();
    const answer = await client.setActivePermission(modeId);
    // Comes before the check of ok, so the store is given refusals as well as successes.
    stored.take(answer);
    if (!answer.ok) {
      showToast(changeRefusedText(answer, "toast.permissionSwitchFailed", "toast.permissionBusy"));
      return;
    }
    // Looks up the mode that the answer reports as active, not the one asked for. If the list
    // lacks it, tPermission gets an empty object.
    const label = tPermission(answer.modes.find(({ id }) => id === answer.activeModeId) ?? {});
    showToast(t("toast.permissionSwitched", { label }), "success");
    context.onPermissionChanged();
  }

  // The note about commands needs an explicit false: an undefined confinesCommands shows nothing.
  const draw = ({ modes, activeModeId, confinesCommands }: PermissionOverview) => {
    const id = "permissionModeSelect";
    // Used twice: as the choices of the select, and as the rows of the second card, where the
    // title becomes the visible note.
    const options = modes.map((mode) => ({
      value: mode.id,
      label: tPermission(mode),
      title: tPermissionDesc(mode),
    }));
    const control = select({ id, options, value: activeModeId, onChange });
    return html`
      <div class="settings-card">
        ${row(id, t("settings.globalPermissionTitle"), t("settings.permissionDesc"), control)}
        ${confinesCommands === false ? note(t("settings.commandsNotConfined")) : ""}
      </div>
      <div class="settings-card">
        ${options.map(
          ({ label, title }) =>
            html`<div class="settings-row"><div><p class="settings-row-name">${label}</p>${note(title)}</div></div>`,
        )}
      </div>
    `;
  };
  return { refresh: stored.refresh, draw: () => stored.draw(draw) };
}
