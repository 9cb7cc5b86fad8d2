/*
 * Sorts a flat list of skills into category groups and draws them as a collapsible tree. Grouping
 * and drawing are separate steps: the caller groups once, keeps the result and passes the same
 * groups to each drawing. A click on a group's header changes that group in place and then asks
 * the caller to redraw, so the open state lives in the groups and is lost when they are built
 * anew. Rows and switching are left to the caller's callbacks.
 */
import "./styles/skill-tree.css";
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";
import { textOrder } from "../../shared/values/index.ts";
import { t, tSkillCategory } from "./texts/index.ts";

/** As much of a skill as decides its place in a tree. */
export interface TreeSkill {
  id: string;
  name?: string | null;
  category?: string | null;
  source?: string | null;
  origin?: string | null;
  workspaceOnly?: boolean;
  featured?: boolean;
  defaultEligible?: boolean;
}

/** Made when a list arrives and kept while it is edited, so that no row moves away under the pointer. */
export interface TreeGroup<Skill> {
  /**
   * The category's id, which is also the key by which lit-html matches groups between drawings.
   */
  readonly id: string;
  readonly skills: readonly Skill[];
  isExpanded: boolean;
}

export interface TreeOptions<Skill> {
  renderRow(skill: Skill): unknown;
  redraw(): void;
  /** Gives each group a box that switches all its skills. */
  groupSelect?: {
    /**
     * Handed bare to filter when a group is drawn, so it must not rely on `this`.
     */
    isEnabled(skill: Skill): boolean;
    onToggle(skills: readonly Skill[], isEnabled: boolean): unknown;
    disabled?: boolean;
  };
}

/**
 * Both the display order and the list of accepted categories. Grouping walks only these ids, so
 * "other" has to stay in it or the skills that fall back to it would vanish from the tree.
 */
const TREE_CATEGORY_ORDER =
  "core workspace office tools coding design media research quality pm marketing dev professional security other".split(
    " ",
  );
const TOOL_SKILL = /^(tovix-(vision|(image|video|speech)-generation)|websearch|webfetch)$/;
const ALWAYS_EXPANDED = ["workspace", "office", "tools"];
const SMALL_TREE = 12;

function resolveSkillTreeCategory({ id, category, source, origin, workspaceOnly }: TreeSkill): string {
  // Checked first, so a learned skill with category "dev" still lands in "workspace".
  if (origin === "workspace" || workspaceOnly || source === "learned") return "workspace";
  if (category?.trim()) return TREE_CATEGORY_ORDER.includes(category) ? category : "other";
  return TOOL_SKILL.test(id) ? "tools" : "other";
}

/** Enabled skills first, then recommended ones, then by name. */
export function groupSkillsForTree<Skill extends TreeSkill>(
  skills: readonly Skill[],
  isEnabled: (skill: Skill) => boolean,
): TreeGroup<Skill>[] {
  // Gives 0 for enabled and recommended, 1 for enabled only, 2 for recommended only and 3 for
  // neither; names decide only between equal ranks.
  const rank = (skill: Skill) =>
    (isEnabled(skill) ? 0 : 2) + (skill.featured || skill.defaultEligible ? 0 : 1);
  const compareNames = textOrder("zh-CN");
  const sorted = skills.toSorted(
    (one, other) => rank(one) - rank(other) || compareNames(one.name || one.id, other.name || other.id),
  );
  return TREE_CATEGORY_ORDER.flatMap((id) => {
    const members = sorted.filter((skill) => resolveSkillTreeCategory(skill) === id);
    // The size test counts the whole list, not this group: with 12 skills every group starts open,
    // with 13 only those that have an enabled skill or are always expanded.
    const isExpanded = members.some(isEnabled) || ALWAYS_EXPANDED.includes(id) || skills.length <= SMALL_TREE;
    return members.length ? [{ id, skills: members, isExpanded }] : [];
  });
}

export function renderSkillTree<Skill extends TreeSkill>(
  groups: readonly TreeGroup<Skill>[],
  options: TreeOptions<Skill>,
): unknown {
  if (groups.length === 0) return nothing;
  const drawGroup = (group: TreeGroup<Skill>) => buildSkillTreeGroup(group, options);
  return html`<div class="skills-tree">${repeat(groups, ({ id }) => id, drawGroup)}</div>`;
}

function buildSkillTreeGroup<Skill extends TreeSkill>(
  group: TreeGroup<Skill>,
  { renderRow, redraw, groupSelect }: TreeOptions<Skill>,
): TemplateResult {
  const { id, skills, isExpanded } = group;
  const category = tSkillCategory(id);
  const total = skills.length;
  const enabled = groupSelect ? skills.filter(groupSelect.isEnabled).length : 0;
  // A click changes the box in the browser by itself, so live compares with the element's real
  // state instead of the last drawn value. With 2 of 3 enabled the box is indeterminate and a
  // change asks for all on; with 3 of 3 it asks for all off.
  const box =
    groupSelect &&
    html`<input type="checkbox" class="skills-tree-group-select" aria-label=${t("skills.treeToggleGroup", { category })}
      .checked=${live(enabled === total)} .indeterminate=${live(enabled > 0 && enabled < total)}
      ?disabled=${groupSelect.disabled} @change=${() => groupSelect.onToggle(skills, enabled < total)} />`;
  const toggleSkillTreeGroup = () => {
    // Writes to the caller's group, so the redraw must use the same group objects to show the
    // change.
    group.isExpanded = !isExpanded;
    redraw();
  };
  return html`<div class="skills-tree-group" role="group" aria-label=${category} data-category-id=${id}>
    <div class="skills-tree-group-header">
      ${box ?? nothing}
      <button type="button" aria-expanded=${isExpanded} @click=${toggleSkillTreeGroup}>
        <span class="skills-tree-group-label">${category}</span>
        <span class="skills-tree-group-count">${
          groupSelect ? t("composer.sessionSkillsGroupCount", { enabled, total }) : total
        }</span>
        <span class="skills-tree-group-caret"></span>
      </button>
    </div>
    <div class="skills-tree-group-children" ?hidden=${!isExpanded}>${repeat(skills, (skill) => skill.id, renderRow)}</div>
  </div>`;
}
