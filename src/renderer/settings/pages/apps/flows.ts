import type { DependencyRefusal, Refusal, WorkspaceAppEntry } from "../../../../shared/channels/index.ts";
import { firstText } from "../../../../shared/values/index.ts";
import { client, confirmDialog, refusalSentence, showToast, t } from "../../../base/index.ts";
import { revealLocalFileInFolder } from "../../../content/index.ts";
import type { PageContext } from "../../sheet/page.ts";
import { type AppAction, itemsText, joined, nameOf, riskLabel, riskOf } from "./card.ts";

export interface Flow {
  /** Asked first; without a yes nothing is done. */
  confirm?(app: WorkspaceAppEntry): Promise<boolean>;
  /** Tells the person how it ended. */
  run(app: WorkspaceAppEntry, context: PageContext): Promise<unknown>;
}

export const FLOWS: Record<AppAction, Flow> = {
  install: { confirm: confirmInstallCapabilities, run: install },
  upgrade: { confirm: confirmInstallCapabilities, run: install },
  createAnother: {
    confirm: confirmInstallCapabilities,
    run: (app, context) => install({ ...app, forceNewInstance: true }, context),
  },
  openInstalled: { run: open },
  showInFolder: {
    run: (app) => revealLocalFileInFolder(firstText(app.installedAvailablePath, app.installedPath)),
  },
  uninstall: { confirm: confirmUninstall, run: uninstall },
};

async function confirmInstallCapabilities(app: WorkspaceAppEntry): Promise<boolean> {
  const isRisky = riskOf(app) !== "low";
  const brought = [
    itemsText("apps.consentSkills", app.requiredSkillPackages, t("apps.listSeparator")),
    itemsText("apps.consentRuntimePacks", app.requiredRuntimePacks, t("apps.listSeparator")),
  ].filter(Boolean);
  if (brought.length === 0 && !isRisky) return true;
  const risk = isRisky ? [t("apps.consentRisk", { level: riskLabel(app) })] : [];
  return confirmDialog({
    title: t("apps.consentTitle", { name: nameOf(app) }),
    message: [...brought, t("apps.consentCode"), ...risk].join(" "),
    confirmText: t("apps.consentConfirm"),
    danger: isRisky,
  });
}

async function install(app: WorkspaceAppEntry, context: PageContext): Promise<void> {
  const answer = await client.installWorkspaceApp(app);
  if (answer.ok) {
    await context.showWorkspace?.(answer.projectId);
    showToast(t("toast.appInstallDone", { name: answer.projectName, path: answer.workspacePath }), "success");
  } else if (answer.canceled) return;
  else showToast(installFailureText(answer));
  // Also a failed install may have brought skills.
  context.onSkillsChanged();
  context.refreshPages();
}

function installFailureText(refusal: Refusal | DependencyRefusal): string {
  if ("failedDependencies" in refusal) {
    const { skills, runtimePacks } = refusal.failedDependencies;
    return joined([
      itemsText(
        "apps.failedSkills",
        skills.map(({ id }) => id),
      ),
      itemsText(
        "apps.failedRuntimePacks",
        runtimePacks.map(({ id }) => id),
      ),
    ]);
  }
  return refusalSentence(refusal, t("toast.appInstallFailed"));
}

async function open({ id }: WorkspaceAppEntry, context: PageContext): Promise<void> {
  const answer = await client.openInstalledWorkspaceApp(id);
  if (!answer.ok) return void showToast(refusalSentence(answer, t("toast.appOpenFailed")));
  await context.showWorkspace?.(answer.projectId);
  context.closeSheet();
}

/** Names the folders, since the user's own files in them go too. */
function confirmUninstall(app: WorkspaceAppEntry): Promise<boolean> {
  const folders = (app.installedInstances ?? []).map(({ path }) => `\u2066${path}\u2069`);
  return confirmDialog({
    title: t("apps.uninstall"),
    message: [t("apps.uninstallConfirm", { name: nameOf(app) }), "", ...folders].join("\n"),
    confirmText: t("apps.uninstall"),
    danger: true,
  });
}

async function uninstall(app: WorkspaceAppEntry, context: PageContext): Promise<void> {
  const answer = await client.uninstallWorkspaceApp(app.id);
  // After a failure some of its workspaces may be gone all the same.
  await context.showWorkspace?.(null);
  context.refreshPages();
  if (answer.ok) showToast(t("toast.appUninstallDone", { name: nameOf(app) }), "success");
  else showToast(refusalSentence(answer, t("toast.appUninstallFailed")));
}
