import type { AvailableSkill, Refusal, Skill, SkillCatalog } from "../../../../shared/channels/index.ts";
import { forFinding } from "../../../../shared/values/index.ts";
import {
  client,
  confirmDialog,
  createLatest,
  groupSkillsForTree,
  refusalSentence,
  showToast,
  type TreeGroup,
  t,
} from "../../../base/index.ts";
import type { PageContext } from "../../sheet/page.ts";
import { createStored, refuseWhileBusy, type Stored } from "../../sheet/stored.ts";

type Card = Skill | AvailableSkill;
type Answer<Fields> = ({ ok: true } & Fields) | Refusal | { ok: false; canceled: true };

const BUSY = "toast.sessionSkillsBusy";

/** What the skills page shows and does: the user's own skills, and those that the catalogue offers. */
export class SkillShelf {
  readonly stored: Stored<{ skills: Skill[] }>;
  /** Null until a check has succeeded. */
  catalog: SkillCatalog | null = null;
  query = "";
  installed: TreeGroup<Skill>[] = [];
  available: TreeGroup<AvailableSkill>[] = [];
  /** The ids of skills, and the names of buttons, whose request is under way. */
  readonly working = new Set<string>();
  readonly #context: PageContext;
  readonly #checks = createLatest();

  constructor(context: PageContext) {
    this.#context = context;
    this.stored = createStored<{ skills: Skill[] }>(context, client.listSkills);
  }

  /** Built-in skills are not the user's to manage. */
  get own(): Skill[] {
    return this.#skills.filter(({ canRestore, platformMandatory }) => !canRestore && !platformMandatory);
  }

  get offered(): AvailableSkill[] {
    return this.catalog?.available.filter(({ id }) => !this.#find(id)) ?? [];
  }

  get #skills(): Skill[] {
    return this.stored.value?.skills ?? [];
  }

  #find(id: string): Skill | undefined {
    return this.#skills.find((skill) => skill.id === id);
  }

  readonly isEnabled = ({ id }: Skill): boolean => this.#find(id)?.enabled ?? false;

  search(text: string): void {
    this.query = text;
    this.#regroup();
  }

  async refreshSkillsList(): Promise<void> {
    await this.stored.refresh();
    this.#regroup();
  }

  /** Says nothing, also when it fails: the button is there to try again. */
  async loadCatalog(): Promise<void> {
    const isCurrent = this.#checks.begin();
    const answer = await client.checkSkillUpdates();
    if (answer.ok && isCurrent()) this.#takeCatalog(answer);
  }

  async checkForUpdates(): Promise<void> {
    const catalog = await this.#request("check", "toast.skillsCheckBusy", client.checkSkillUpdates);
    if (!catalog) return;
    this.#checks.begin();
    this.#takeCatalog(catalog);
    const { updatesCount, available, serviceFailed } = catalog;
    if (serviceFailed) return void showToast(t("toast.skillsCheckFailed"), "error");
    const news = [
      updatesCount > 0 && t("skills.registryUpdates", { count: updatesCount }),
      available.length > 0 && t("skills.registryAvailable", { count: available.length }),
    ];
    showToast(news.filter(Boolean).join(" · ") || t("toast.skillsUpToDate"), "success");
  }

  /** Stops at the first skill that is refused. The rows keep their places. */
  async setEnabled(skills: readonly Skill[], isEnabled: boolean): Promise<void> {
    for (const { id } of skills) {
      const answer = await this.#request(id, BUSY, () => client.setSkillEnabled(id, isEnabled));
      if (!answer) return;
      this.stored.take(answer);
      this.#context.onSkillsChanged();
    }
    const [only] = skills.length === 1 ? skills : [];
    const state = isEnabled ? "Enabled" : "Disabled";
    const key = only ? `toast.skills${state}` : `toast.skillsGroup${state}`;
    showToast(t(key, { name: only?.name ?? "" }), "success");
  }

  async install({ id, name }: Card): Promise<void> {
    if (await this.#request(id, BUSY, () => client.installSkill(id))) await this.#changed("Installed", name);
  }

  async update({ id, name }: Card): Promise<void> {
    if (await this.#request(id, BUSY, () => client.updateSkill(id))) await this.#changed("Updated", name);
  }

  async uninstall({ id, name, source }: Card): Promise<void> {
    const isLostForGood = source !== "remote";
    if (isLostForGood && !(await confirmLoss(name))) return;
    if (!(await this.#request(id, BUSY, () => client.uninstallSkill(id)))) return;
    await this.#changed("Uninstalled", name);
    // The catalogue offers only what was not installed when it was read.
    if (!isLostForGood) await this.loadCatalog();
  }

  async refreshConfiguration(): Promise<void> {
    if (await this.#request("refresh", "toast.skillsRefreshBusy", client.refreshSkills))
      await this.#changed("Refreshed", "");
  }

  async importWorkspaceSkill(): Promise<void> {
    const answer = await this.#request<{ id: string }>(
      "import",
      "toast.skillsImportBusy",
      client.importWorkspaceSkill,
    );
    if (!answer) return;
    await this.refreshSkillsList();
    await this.#changed("ImportedWorkspace", this.#find(answer.id)?.name ?? answer.id);
  }

  /** Null when it was not sent, was cancelled, or was refused and the user told. */
  async #request<Fields>(name: string, busyKey: string, send: () => Promise<Answer<Fields>>) {
    const { redraw } = this.#context;
    if (this.working.has(name)) redraw();
    if (this.working.has(name) || refuseWhileBusy(this.#context, busyKey)) return null;
    this.working.add(name);
    redraw();
    const answer = await send();
    this.working.delete(name);
    redraw();
    if (answer.ok) return answer;
    if ("error" in answer) showToast(answer.error === "BUSY" ? t(busyKey) : refusalSentence(answer));
    return null;
  }

  async #changed(what: string, name: string): Promise<void> {
    showToast(t(`toast.skills${what}`, { name }), "success");
    this.#context.onSkillsChanged();
    await this.refreshSkillsList();
  }

  #takeCatalog(catalog: SkillCatalog): void {
    this.catalog = catalog;
    this.#regroup();
    // A check may take long, and what it says is installed may be out of date by now.
    void this.refreshSkillsList();
  }

  /** Groups that the user has opened or closed stay so; a search opens all that it finds. */
  #regroup(): void {
    const query = forFinding(this.query.trim());
    const matches = ({ name, description, id, categoryLabel, category }: Card) =>
      forFinding([name, description, id, categoryLabel, category].join(" ")).includes(query);
    const regroup = <One extends Card>(skills: One[], former: TreeGroup<One>[]) =>
      groupSkillsForTree(skills.filter(matches), ({ enabled, version }) => enabled && version !== null).map(
        (group) => ({
          ...group,
          isExpanded: query !== "" || (former.find(({ id }) => id === group.id) ?? group).isExpanded,
        }),
      );
    this.installed = regroup(this.own, this.installed);
    this.available = regroup(this.offered, this.available);
    this.#context.redraw();
  }
}

function confirmLoss(name: string): Promise<boolean> {
  return confirmDialog({
    title: t("skills.confirmUninstall", { name }),
    message: t("skills.confirmUninstallMessage"),
    confirmText: t("skills.uninstall"),
    danger: true,
  });
}
