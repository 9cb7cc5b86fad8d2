import { html, nothing } from "lit-html";
import { client, createLatest, refusalSentence, showToast, t } from "../../../base/index.ts";
import { note, row, type SelectOption, select } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";

export interface Organizations {
  load(): Promise<void>;
  /** Also drops what is still on its way: it belongs to the former account. */
  forget(): void;
  draw(): unknown;
}

/** On whose behalf the signed-in user asks the service's models. */
export function createOrganizations({ redraw }: PageContext): Organizations {
  const answers = createLatest();
  let listed: SelectOption[] = [];
  let currentId = "";
  let hasFailed = false;

  async function onChange(organizationId: string): Promise<void> {
    const isCurrent = answers.begin();
    const answer = await client.setCurrentOrganizationId(organizationId);
    if (answer.ok && isCurrent()) currentId = organizationId;
    redraw();
    if (!answer.ok) showToast(refusalSentence(answer, t("settings.accountOrgFailed")));
    else showToast(t(organizationId ? "settings.accountOrgSet" : "settings.accountOrgCleared"), "success");
  }

  return {
    async load() {
      const isCurrent = answers.begin();
      const list = await client.fetchAccountOrganizations();
      const current = await client.getCurrentOrganizationId();
      if (!isCurrent()) return;
      hasFailed = !list.ok || !current.ok;
      if (list.ok && current.ok) {
        listed = list.organizations.map(({ id, name }) => ({ value: id, label: name || id }));
        currentId = current.organizationId;
      }
      redraw();
    },
    forget() {
      answers.begin();
      listed = [];
      hasFailed = false;
    },
    draw() {
      const failure = hasFailed ? t("settings.accountOrgLoadFailed") : "";
      if (listed.length === 0)
        return failure ? html`<div class="settings-row">${note(failure)}</div>` : nothing;
      const id = "accountOrgSelect";
      const options: SelectOption[] = [{ value: "", label: t("settings.accountOrgPersonal") }, ...listed];
      if (!options.some(({ value }) => value === currentId))
        options.unshift({ value: currentId, label: t("settings.accountOrgChoose"), disabled: true });
      const control = select({ id, options, value: currentId, onChange });
      return row(id, t("settings.accountOrg"), failure || t("settings.accountOrgDesc"), control);
    },
  };
}
