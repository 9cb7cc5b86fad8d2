import { client, confirmDialog, showToast, store, t, tPermission } from "../../base/index.ts";

/** Nothing that runs without being asked about is chosen by a slip. */
export function confirmBypassPermission(): Promise<boolean> {
  return confirmDialog({
    title: t("permission.bypassConfirmTitle"),
    message: t("permission.bypassConfirmMessage"),
    confirmText: t("permission.bypassConfirm"),
    cancelText: t("prompt.cancel"),
    danger: true,
  });
}

/** Stores the mode of the conversation on screen. False when it stays as it was. */
export async function changeSessionPermission(modeId: string): Promise<boolean> {
  const sessionId = store.get("activeSessionId");
  if (!sessionId) return false;
  if (modeId === "full" && !(await confirmBypassPermission())) return false;
  const answer = await client.setSessionPermission(sessionId, modeId);
  if (!answer.ok) {
    showToast(t(answer.error === "BUSY" ? "toast.permissionBusy" : "toast.permissionSwitchFailed"));
    return false;
  }
  const mode = answer.modes.find(({ id }) => id === answer.effectiveModeId);
  const label = tPermission(mode ?? { id: answer.effectiveModeId });
  showToast(t("toast.sessionPermissionSwitched", { label }), "success");
  return true;
}

/** What the user has allowed for the whole conversation is asked about again. */
export async function withdrawPermissions(): Promise<void> {
  const answer = await client.withdrawPermissions(store.get("activeSessionId") ?? "");
  if (answer.ok) showToast(t("toast.permissionsWithdrawn"), "success");
  else showToast(t("toast.permissionSwitchFailed"));
}
