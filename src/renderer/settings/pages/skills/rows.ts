/*
 * Builds the rows of the two skill trees, one kind for installed skills and one for those on
 * offer. Both get their texts from the same helper, and differ in their badges and controls. Rows
 * keep no state of their own: clicks go to the shelf, and its set of running requests decides
 * which buttons are busy.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { AvailableSkill, Skill } from "../../../../shared/channels/index.ts";
import { hasText, store, t } from "../../../base/index.ts";
import { button, note } from "../../sheet/controls.ts";
import type { SkillShelf } from "./skill-shelf.ts";

type Card = Skill | AvailableSkill;

/**
 * Matches anywhere in an id, in upper or lower case. Without the g flag, test keeps no position
 * between calls, so one shared expression will do.
 */
const NICHE_SKILL = /vulnerability-scanner|token-integration-analyzer/i;

export function installedRow(shelf: SkillShelf, skill: Skill): TemplateResult {
  const { id, name, source, version, latestVersion, updateAvailable } = skill;
  // Asked of the shelf, because the tree can still hold the former skill object after a switch,
  // while the shelf looks in the stored list.
  const isEnabled = shelf.isEnabled(skill);
  const busy = shelf.working.has(id);
  const versions = updateAvailable ? `v${version} → v${latestVersion}` : `v${version}`;
  // A source other than "bundled" or "remote" gets the badge "local". Where a skill is on matters
  // only when its own switch is off.
  const badges = [
    badge(`skills.source.${source === "bundled" || source === "remote" ? source : "local"}`),
    isEnabled ? nothing : whereOn(skill),
    ...merits(shelf, skill),
    updateAvailable ? badge("skills.badge.update", "is-warning") : nothing,
  ];
  // A click flips the box before any answer comes. live compares with the box itself, so a redraw
  // after a refusal puts it back even though the rendered value is the same. The handler asks for
  // the opposite of the drawn state and does not read the box.
  return html`<div class="skills-tree-row" data-skill-id=${id}>
    <input type="checkbox" aria-label=${name} .checked=${live(isEnabled)} ?disabled=${!skill.canDisable}
      @change=${() => shelf.setEnabled([skill], !isEnabled)} />
    ${describe(skill, badges, [versions, ...labels(skill), ...permissionHints(skill)])}
    ${updateAvailable ? button({ label: t("skills.update"), look: "main", busy, onClick: () => shelf.update(skill) }) : nothing}
    ${skill.canUninstall ? button({ label: t("skills.uninstall"), look: "danger", onClick: () => shelf.uninstall(skill) }) : nothing}
  </div>`;
}

export function availableRow(shelf: SkillShelf, skill: AvailableSkill): TemplateResult {
  // Both conditions must hold: a matching id in another category gets no hint.
  const isNiche = skill.category === "security" && NICHE_SKILL.test(skill.id);
  const facts = [
    `v${skill.latestVersion}`,
    ...labels(skill),
    ...(isNiche ? [t("skills.nicheBlockchainHint")] : []),
  ];
  return html`<div class="skills-tree-row" data-skill-id=${skill.id}>
    ${describe(skill, merits(shelf, skill), facts)}
    ${button({ label: t("skills.install"), busy: shelf.working.has(skill.id), onClick: () => shelf.install(skill) })}
  </div>`;
}

/**
 * The changelog stands in for a missing or empty description. Names and facts sit in bdi elements,
 * so that text written in the other direction does not disturb its neighbours.
 */
function describe(skill: Card, badges: readonly unknown[], facts: readonly string[]): TemplateResult {
  const description = skill.description || skill.changelog;
  return html`<div class="skills-row-texts">
    <div class="skills-row-title"><bdi class="skills-tree-row-name">${skill.name}</bdi>${badges}</div>
    ${description ? note(description) : nothing}
    <p class="skills-row-facts">${facts.map((fact) => html`<bdi>${fact}</bdi>`)}</p>
  </div>`;
}

const badge = (key: string, tone = "") => html`<span class="skills-tree-row-badge ${tone}">${t(key)}</span>`;

/** The box is the switch for all workspaces, and stays empty for a skill that some have of their own. */
function whereOn({ workspaceIds }: Skill): unknown {
  // No workspace has the skill either, so the empty box already says everything.
  if (workspaceIds.length === 0) return nothing;
  const isHere = workspaceIds.includes(store.get("activeProjectId") ?? "");
  return badge(isHere ? "skills.badge.here" : "skills.badge.elsewhere", "is-accent");
}

/**
 * Any one of the three signs is enough to recommend a skill. Without a catalogue the first two
 * decide, and defaultEligible alone gives both badges.
 */
function merits({ catalog }: SkillShelf, { id, featured, defaultEligible }: Card): unknown[] {
  const isRecommended = featured || defaultEligible || catalog?.featuredSkillIds.includes(id);
  return [
    isRecommended ? badge("skills.badge.recommended", "is-accent") : nothing,
    defaultEligible ? badge("skills.badge.auto", "is-accent") : nothing,
  ];
}

/**
 * Missing values count as "core" and "low". A value with no text of its own is shown as it stands,
 * so the row never displays a bare text key for it.
 */
function labels({ capabilityLayer, riskLevel }: Card): string[] {
  const named = (prefix: string, value: string) => (hasText(prefix + value) ? t(prefix + value) : value);
  return [named("skills.capability.", capabilityLayer || "core"), named("skills.risk.", riskLevel || "low")];
}

function permissionHints({ permissions, requiredRuntimePacks: packs }: Skill): string[] {
  const { network, filesystem, subprocess } = permissions;
  // The three values that include writing share one hint. A filesystem value outside those listed
  // adds none.
  const hints = [
    network && t("skills.perm.network"),
    filesystem === "read" && t("skills.perm.read"),
    ["write", "readwrite", "workspace"].includes(filesystem) && t("skills.perm.readwrite"),
    subprocess && t("skills.perm.subprocess"),
    packs.length > 0 && t("skills.perm.runtimePacks", { packs: packs.join(", ") }),
  ];
  // Comparing with false lets the type narrow to strings, which filter(Boolean) would not do.
  return hints.filter((hint) => hint !== false);
}
