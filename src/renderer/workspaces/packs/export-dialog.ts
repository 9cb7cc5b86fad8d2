/*
 * Builds the dialog that is shown before a workspace is exported, and turns its ticks into the
 * export options. The parts of the body are built first, each as an element together with its
 * checkbox or a function that reads the ticks. The chosen state lives in those checkboxes alone
 * and is read when the confirm button is pressed. Until then a change only rewrites the totals in
 * the lead, the visibility of the summary or the label of the button.
 */
import type {
  FileGroup,
  FileTotals,
  PackExportOptions,
  PackExportPreview,
  SkillRiskWarning,
  WorkspaceExportPreview,
  WorkspaceSkillPreview,
} from "../../../shared/channels/index.ts";
import { textOrder } from "../../../shared/values/index.ts";
import { el, formatFileSize, getDateLocale, hasText, isolated, t } from "../../base/index.ts";
import {
  actionButton,
  checkRow,
  group,
  line,
  list,
  note,
  openPackDialog,
  section,
  taskChoice,
  warning,
} from "./dialog-parts.ts";

/**
 * These limits shorten only what is displayed. The counts, and what is exported, do not depend on
 * them.
 */
const MAX_CATEGORIES = 8;
const MAX_RISKS = 8;
const MAX_NAMED_FILES = 5;
const RISK_TEXTS = {
  domain: "pack.skillRiskDomain",
  "credential-term": "pack.skillRiskCredential",
  secret: "pack.skillRiskSecret",
  "workspace-identity": "pack.skillRiskIdentity",
};

/** Shows what would travel. Files can be left out. Skills, characters and scheduled tasks go along only when they are ticked. Null when nothing is to be shared. */
export function confirmWorkspacePackExport(info: PackExportPreview): Promise<PackExportOptions | null> {
  const { preview, requiredSkills, workspaceSkills, scheduledTasks } = info;
  const hasSkills = workspaceSkills.length > 0;
  // Counts skills, not warnings: a skill with three warnings adds one.
  const risky = workspaceSkills.filter(({ riskWarnings }) => riskWarnings.length > 0).length;
  const include = checkRow(t(hasSkills ? "pack.workspaceSkillsInclude" : "pack.workspaceSkillsDefaultOff"));
  // With no skills there is nothing to include, so the row stays as an explanation that cannot be
  // ticked.
  include.box.disabled = !hasSkills;
  const tasks = taskChoice(t("pack.scheduledTasksTitle"), t("pack.scheduledTasksIntro"), scheduledTasks);
  const characters = characterChoice(info);
  const privateFiles = privateChoice(preview);
  // A text node of its own, made before fileChoice, because the callback below replaces its data
  // in place while the dialog is open.
  const lead = document.createTextNode(t("pack.exportConfirmBody", amountOf(preview)));
  const files = fileChoice(preview, (left) => {
    lead.data = t("pack.exportConfirmBody", amountOf(left));
  });
  const confirmText = () =>
    t(include.box.checked ? "pack.exportWithWorkspaceSkills" : "pack.exportWithoutWorkspaceSkills");

  return openPackDialog<PackExportOptions | null>({
    title: t("pack.exportConfirmTitle"),
    lead,
    hasCloseButton: true,
    body: [
      privateFiles?.element ?? null,
      requiredSkills.length > 0 ? note(t("pack.requiredSkills", { count: requiredSkills.length })) : null,
      files.element,
      ...fileWarnings(preview),
      section(
        t("pack.workspaceSkillsTitle"),
        t(hasSkills ? "pack.workspaceSkillsIntro" : "pack.noWorkspaceSkills"),
        ...workspaceSkills.map(skillCard),
        include.row,
        risky > 0
          ? line("pack-warning is-danger", t("pack.workspaceSkillRiskSummary", { count: risky }))
          : null,
      ),
      characters?.element ?? null,
      tasks.element,
    ],
    dismissed: null,
    // Everything is read at the click, so the answer holds the last state of the boxes. Private
    // files and character worlds add their key only when ticked; spreading undefined or false adds
    // nothing, so otherwise the key is absent rather than false. Ticked task positions are turned
    // back into ids through scheduledTasks, which must therefore keep the order that taskChoice
    // was given, and a position without a task is dropped.
    actions(answer) {
      const confirm = actionButton(confirmText(), () =>
        answer({
          includeWorkspaceSkills: include.box.checked,
          ...(privateFiles?.box.checked && { includePrivateFiles: true }),
          leftOutGroups: files.leftOut(),
          ...(characters?.box.checked && { includeCharacterWorlds: true }),
          selectedScheduledTaskIds: tasks.tickedIndexes().flatMap((index) => scheduledTasks[index]?.id ?? []),
        }),
      );
      // The label names what the press will do, so it has to follow the box.
      include.box.addEventListener("change", () => confirm.replaceChildren(confirmText()));
      return [confirm];
    },
  });
}

/** Null when the user keeps nothing private here. */
function privateChoice({ privatePaths }: WorkspaceExportPreview) {
  if (privatePaths.length === 0) return null;
  const { row, box } = checkRow(t("pack.privateInclude"));
  const names = list("pack-chips", privatePaths.map(isolated));
  return { element: section(t("pack.privateTitle"), t("pack.privateIntro"), names, row), box };
}

/** Null when no conversation of the workspace has a character. */
function characterChoice({ characterWorlds }: PackExportPreview) {
  // Also null when characters are switched off or the count is zero, and then the answer carries
  // no includeCharacterWorlds.
  if (!characterWorlds?.enabled || characterWorlds.entityCount === 0) return null;
  const names = characterWorlds.entities.map(({ displayName }) => isolated(displayName));
  const { row, box } = checkRow(t("pack.charactersInclude"));
  const element = section(
    t("pack.charactersTitle"),
    t("pack.charactersIntro"),
    list("pack-chips", names),
    row,
  );
  return { element, box };
}

const sizeText = (bytes: number) => isolated(formatFileSize(bytes));
const amountOf = ({ fileCount, totalBytes }: FileTotals) => ({
  count: fileCount,
  size: sizeText(totalBytes),
});

/**
 * Joins at most five paths, and gives "-" for an empty list so that the sentence around it has no
 * gap. Seven paths give the first five, while the count beside them still says seven.
 */
const firstPaths = (files: readonly { relPath: string }[]) =>
  files
    .slice(0, MAX_NAMED_FILES)
    .map(({ relPath }) => isolated(relPath))
    .join(", ") || "-";

/** What travels, by its names: "26 other files" tells nobody what they give away. Null for a workspace without files. */
function fileChoice(preview: WorkspaceExportPreview, onChange: (left: FileTotals) => void) {
  // Takes the first eight in the order they arrive, without sorting.
  const categories = preview.categorySummary.slice(0, MAX_CATEGORIES).map((row) => {
    // A category that has no text of its own is shown by its raw name.
    const key = `pack.exportCategory.${row.category}`;
    return t("pack.exportPlanItem", { category: hasText(key) ? t(key) : row.category, ...amountOf(row) });
  });
  const summary = list("pack-chips", categories);
  // A trailing slash is what marks a group as a folder; both the order and the wording of its row
  // depend on it.
  const isFolder = ({ name }: FileGroup) => name.endsWith("/");
  const compareNames = textOrder(getDateLocale());
  // Folders come first, then names in the order of the date locale. Comparing "a.txt" with "data/"
  // gives 1 - 0 = 1, so "data/" goes ahead although its name sorts later. toSorted leaves the
  // preview's own array as it was.
  const groups = preview.groups.toSorted(
    (one, other) => Number(isFolder(other)) - Number(isFolder(one)) || compareNames(one.name, other.name),
  );
  const choices = groups.map((group) => {
    const { name, count, totalBytes, firstFiles } = group;
    const amount = amountOf({ fileCount: count, totalBytes });
    const { row, box } = checkRow(
      isFolder(group)
        ? t("pack.appDataItem", { path: isolated(name), ...amount })
        : `${isolated(name)} · ${amount.size}`,
    );
    // The title repeats the names, so that they can be read in full where the row cuts them short.
    const names = firstFiles.map(isolated).join(", ");
    if (names) row.lastElementChild?.append(el("span", "pack-names", { textContent: names, title: names }));
    // Files travel unless they are unticked, unlike skills, characters and private files, which
    // have to be chosen.
    box.checked = true;
    return { row, box, group };
  });
  const rows = group("div", "pack-files", ...choices.map(({ row }) => row));
  // One listener on the container serves each row, since change events bubble up from the
  // checkboxes.
  rows.addEventListener("change", () => {
    const left = choices.flatMap(({ box, group }) => (box.checked ? group : []));
    // It counts all of them. Its place stays, so that no row moves under the pointer.
    summary.style.visibility = left.length < choices.length ? "hidden" : "";
    // Summed anew from the ticked groups each time. With groups of 3 files and 10 bytes and of 1
    // file and 5 bytes, unticking the second reports 3 files and 10 bytes; unticking both reports
    // zeros, because the sums start at 0.
    onChange({
      fileCount: left.reduce((sum, { count }) => sum + count, 0),
      totalBytes: left.reduce((sum, { totalBytes }) => sum + totalBytes, 0),
    });
  });
  return {
    element:
      choices.length > 0
        ? section(t("pack.exportPlanTitle"), t("pack.exportPlanIntro"), summary, rows)
        : null,
    // Gives the names of the unticked groups, exactly as the preview spelled them. Without groups
    // the element is null, but this still works and gives an empty list.
    leftOut: () => choices.flatMap(({ box, group }) => (box.checked ? [] : group.name)),
  };
}

/**
 * Each entry is null when it has nothing to say, so the list can be spread into the dialog's body
 * as it is.
 */
function fileWarnings(preview: WorkspaceExportPreview): (HTMLElement | null)[] {
  const { skippedFileCount, secretWarnings, limits } = preview;
  const dataFolders = preview.appDataPaths.map((row) =>
    t("pack.appDataItem", { path: isolated(row.path), ...amountOf(row) }),
  );
  const skipped = {
    count: skippedFileCount,
    size: sizeText(limits.maxFileBytes),
    files: firstPaths(preview.skippedFiles),
  };
  // Counts warnings, not files: a path with two warnings counts twice and can be named twice.
  const secrets = { count: secretWarnings.length, files: firstPaths(secretWarnings) };
  return [
    skipped.count > 0 ? warning(t("pack.skippedFilesWarning", skipped)) : null,
    preview.truncated ? warning(t("pack.truncatedWarning", { count: limits.maxTotalFiles })) : null,
    dataFolders.length > 0
      ? section(t("pack.appDataTitle"), t("pack.appDataIntro"), list("pack-list", dataFolders))
      : null,
    secrets.count > 0 ? warning(t("pack.secretWarning", secrets)) : null,
  ];
}

/**
 * Shows at most eight risks, but the risky style and title depend only on whether there is one.
 */
function skillCard(skill: WorkspaceSkillPreview): HTMLElement {
  const risks = skill.riskWarnings.slice(0, MAX_RISKS).map(riskText);
  return group(
    "div",
    risks.length > 0 ? "pack-skill is-risky" : "pack-skill",
    el("strong", "", { textContent: skill.name }),
    note(`${isolated(`${skill.id} · v${skill.version}`)} · ${t("pack.skillFiles", amountOf(skill))}`),
    ...(risks.length > 0
      ? [line("pack-risk-title", t("pack.skillWarningTitle")), list("pack-list", risks)]
      : []),
  );
}

/**
 * The value and the path are both optional: with both it reads "label: value (path)", with neither
 * just the label.
 */
function riskText({ kind, value, relPath }: SkillRiskWarning): string {
  const label = value ? `${t(RISK_TEXTS[kind])}: ${isolated(value)}` : t(RISK_TEXTS[kind]);
  return relPath ? `${label} (${isolated(relPath)})` : label;
}
