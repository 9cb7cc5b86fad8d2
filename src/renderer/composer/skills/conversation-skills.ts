import type { SessionSkills } from "../../../shared/channels/index.ts";
import {
  client,
  createLatest,
  groupSkillsForTree,
  refusalSentence,
  showToast,
  type TreeGroup,
  t,
} from "../../base/index.ts";

export type SessionSkill = SessionSkills["skills"][number];

/** The skills of one conversation. It is replaced with the conversation, so no late answer or save reaches another. */
export class ConversationSkills {
  readonly sessionId: string | null;
  /** Null until it was read once. */
  stored: SessionSkills | null = null;
  groups: TreeGroup<SessionSkill>[] = [];
  hasFailed = false;
  readonly #onChange: () => void;
  readonly #reads = createLatest();
  /** What the user has ticked, while it is being saved. */
  #wanted: readonly string[] | null = null;
  #saves: Promise<unknown> = Promise.resolve();

  constructor(sessionId: string | null, onChange: () => void) {
    this.sessionId = sessionId;
    this.#onChange = onChange;
  }

  /** With the skills that every conversation has, which no row shows. */
  get #enabledIds(): readonly string[] {
    return this.#wanted ?? this.stored?.effectiveIds ?? [];
  }

  readonly isEnabled = ({ id }: SessionSkill): boolean => this.#enabledIds.includes(id);

  async load(): Promise<void> {
    if (!this.sessionId) return;
    const isCurrent = this.#reads.begin();
    await this.#saves;
    const answer = await client.getSessionSkills(this.sessionId);
    if (!isCurrent()) return;
    this.hasFailed = !answer.ok;
    if (answer.ok) {
      this.stored = answer;
      this.groups = groupSkillsForTree(answer.skills, (skill) => skill.sessionEnabled);
    }
    this.#onChange();
  }

  setEnabled(skills: readonly SessionSkill[], isEnabled: boolean): void {
    const changed = skills.map(({ id }) => id);
    const others = this.#enabledIds.filter((id) => !changed.includes(id));
    void this.#save(isEnabled ? [...others, ...changed] : others);
  }

  async reset(): Promise<void> {
    if (await this.#save(null)) showToast(t("toast.sessionSkillsReset"), "success");
  }

  /** Shows the change at once. Saves go out one after another, in the order of the clicks. */
  #save(ids: readonly string[] | null): Promise<boolean> {
    this.#wanted = ids;
    this.#reads.begin();
    this.#onChange();
    const saved = this.#saves.then(async () => {
      const answer = await client.setSessionSkills(this.sessionId ?? "", ids);
      if (answer.ok) this.stored = answer;
      else if (answer.error === "BUSY") showToast(t("toast.sessionSkillsBusy"));
      else showToast(refusalSentence(answer, t("toast.sessionSkillsSaveFailed")));
      if (this.#wanted === ids) this.#wanted = null;
      this.#onChange();
      return answer.ok;
    });
    this.#saves = saved;
    return saved;
  }
}
