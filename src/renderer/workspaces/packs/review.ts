import type { PackInspection } from "../../../shared/channels/index.ts";
import { isolated, t } from "../../base/index.ts";
import {
  actionButton,
  group,
  line,
  list,
  note,
  openPackDialog,
  taskChoice,
  warning,
} from "./dialog-parts.ts";

export type RecognizedPack = Extract<PackInspection, { recognized: true }>;

export type PackReviewDecision =
  { action: "import"; selectedAutomationIndexes: readonly number[] } | { action: "attach" | "cancel" };

/** A second dialog would dismiss the first, so each review waits for the one before. */
let reviews: Promise<unknown> = Promise.resolve();

/** Shows what an import would install, before anything is. */
export function reviewWorkspacePackage(
  pack: RecognizedPack,
  options: { allowAttach: boolean },
): Promise<PackReviewDecision> {
  const review = reviews.then(() => openReview(pack, options));
  reviews = review.catch(() => undefined);
  return review;
}

function openReview(pack: RecognizedPack, { allowAttach }: { allowAttach: boolean }) {
  const isApp = pack.kind === "tovix-workspace-app";
  const tasks = taskChoice(t("pack.importTasksTitle"), t("pack.importTasksIntro"), pack.automationTemplates);
  return openPackDialog<PackReviewDecision>({
    title: t("pack.importReviewTitle", { name: isolated(pack.name || t("pack.importUnnamed")) }),
    lead: t(isApp ? "pack.importAppIntro" : "pack.importWorkspaceIntro"),
    body: [
      pack.riskWarnings.includes("UNSIGNED_LOCAL_APP") ? warning(t("pack.importUnsignedWarning")) : null,
      ownSkills(pack),
      dependencies(pack, isApp),
      pack.hasCharacters ? note(t("pack.importCharacters")) : null,
      tasks.element,
    ],
    dismissed: { action: "cancel" },
    actions: (answer) => [
      allowAttach ? actionButton(t("pack.importAttachAction"), () => answer({ action: "attach" })) : null,
      actionButton(t("pack.importAction"), () =>
        answer({ action: "import", selectedAutomationIndexes: tasks.tickedIndexes() }),
      ),
    ],
  });
}

/** With their ids, since a pack may call a skill what it likes. */
function ownSkills({ workspaceSkills }: RecognizedPack): HTMLElement | null {
  if (workspaceSkills.length === 0) return null;
  const names = workspaceSkills.map(({ id, name }) => (name === id ? id : `${isolated(name)} (${id})`));
  return group("div", "pack-warning", line("", t("pack.importSkillsWarning")), list("pack-list", names));
}

/** An app's are installed. Those of a plain pack are only reported, and it may name dozens. */
function dependencies(
  { requiredSkills, requiredRuntimePacks }: RecognizedPack,
  isApp: boolean,
): HTMLElement | null {
  const ids = [...requiredSkills, ...requiredRuntimePacks];
  const count = ids.length;
  if (count === 0) return null;
  if (!isApp) return note(t("pack.importReliesOn", { count }));
  return group("div", "pack-section", note(t("pack.importDependencies", { count })), list("pack-chips", ids));
}
