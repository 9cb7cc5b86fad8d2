import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";
import brain from "lucide-static/icons/brain.svg?raw";
import type { LearnedConvention, MemoryOverview, MemoryProposal } from "../../../../shared/channels/index.ts";
import {
  client,
  confirmDialog,
  createLatest,
  drawWords,
  hasText,
  showToast,
  store,
  t,
} from "../../../base/index.ts";
import { copyText } from "../../../content/index.ts";
import { button, inputOf, lead, note, row } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import "./memory.css";
import "./texts/index.ts";

export const memoryPage: SettingsPage = { id: "memory", group: "assistant", icon: brain, create };

type Answer = Promise<{ readonly ok: boolean }>;

const nameOf = (prefix: string, code: string): string => (hasText(prefix + code) ? t(prefix + code) : code);

function card(id: string, title: string, rows: unknown, action: unknown = nothing): TemplateResult {
  return html`<section id=${id} class="settings-card memory-list" aria-labelledby="${id}Title">
    <div class="settings-row"><h4 id="${id}Title">${title}</h4>${action}</div>
    ${rows}
  </section>`;
}

function entry(text: string, remark: string, actions: unknown): TemplateResult {
  return html`<div class="settings-row memory-entry">
    <div><p class="memory-text"><bdi>${drawWords(text)}</bdi></p>${remark ? note(remark) : nothing}</div>
    ${actions}
  </div>`;
}

/** Keyed, so that the focus never passes to the button of another entry. */
function entries<Item extends { key: string }>(
  items: readonly Item[],
  draw: (item: Item) => unknown,
  emptyKey: string,
) {
  if (items.length === 0) return html`<div class="settings-row">${note(t(emptyKey))}</div>`;
  return repeat(new Map(items.map((item) => [item.key, item])).values(), ({ key }) => key, draw);
}

/** Every action goes to the conversation whose lists are shown, whichever is the active one by then. */
function create({ redraw }: PageContext): PageView {
  const loads = createLatest();
  /** Or the key of the text that says why there is nothing to show. */
  let shown: MemoryOverview | string = "settings.loading";

  async function load(sessionId: string | null): Promise<void> {
    const isCurrent = loads.begin();
    const answer = sessionId ? await client.listMemory(sessionId) : null;
    if (!isCurrent()) return;
    if (answer?.ok) shown = answer;
    else shown = answer ? "settings.memoryLoadFailed" : "settings.memoryNoSession";
    redraw();
  }

  async function runAndRefresh(sessionId: string, change: Answer, successKey: string): Promise<void> {
    const { ok } = await change;
    showToast(t(ok ? successKey : "settings.memoryActionFailed"), ok ? "success" : "error");
    if (typeof shown !== "string" && shown.sessionId === sessionId) await load(sessionId);
  }

  async function exportMemory(sessionId: string): Promise<void> {
    const answer = await client.exportMemory(sessionId);
    const isCopied = answer.ok && (await copyText(JSON.stringify(answer, null, 2)));
    showToast(
      t(isCopied ? "settings.memoryExported" : "settings.memoryExportFailed"),
      isCopied ? "success" : "error",
    );
  }

  function drawLearned({ sessionId, learned }: MemoryOverview): TemplateResult {
    const clear = async () => {
      const question = { title: t("settings.memoryClearTitle"), message: t("settings.memoryClearMessage") };
      if (await confirmDialog({ ...question, confirmText: t("settings.memoryClear"), danger: true }))
        await runAndRefresh(sessionId, client.clearLearnedMemory(sessionId), "settings.memoryCleared");
    };
    const draw = ({ key, text, createdAt, imported }: LearnedConvention) => {
      const accept = () =>
        runAndRefresh(sessionId, client.rememberConvention(sessionId, text), "settings.memoryApproved");
      const remove = async () => {
        const question = { title: t("settings.memoryRemoveTitle"), message: text };
        if (await confirmDialog({ ...question, confirmText: t("settings.memoryRemove"), danger: true }))
          await runAndRefresh(
            sessionId,
            client.removeLearnedMemory(sessionId, key),
            "settings.memoryRemoved",
          );
      };
      const since = createdAt && t("settings.memoryCreatedAt", { date: createdAt });
      return entry(text, imported ? t("settings.memoryImported") : since, [
        imported ? button({ label: t("settings.memoryAccept"), onClick: accept }) : nothing,
        button({ label: t("settings.memoryRemove"), look: "danger", onClick: remove }),
      ]);
    };
    const label = t("settings.memoryClear");
    const clearButton = learned.length
      ? button({ id: "memoryClearLearnedBtn", label, look: "danger", onClick: clear })
      : nothing;
    const rows = entries(learned, draw, "settings.memoryEmptyLearned");
    return card("memoryLearnedList", t("settings.memoryLearned"), rows, clearButton);
  }

  function drawProposals({ sessionId, proposals }: MemoryOverview): TemplateResult {
    const draw = ({ key, text, source }: MemoryProposal) => {
      const approve = () =>
        runAndRefresh(sessionId, client.approveMemoryProposal(sessionId, key), "settings.memoryApproved");
      const dismiss = () =>
        runAndRefresh(sessionId, client.dismissMemoryProposal(sessionId, key), "settings.memoryDismissed");
      return entry(text, nameOf("settings.memorySource.", source), [
        button({ label: t("settings.memoryApprove"), onClick: approve }),
        button({ label: t("settings.memoryDismiss"), look: "plain", onClick: dismiss }),
      ]);
    };
    const pending = proposals.filter(({ status }) => status === "proposed");
    const rows = entries(pending, draw, "settings.memoryEmptyProposals");
    return card("memoryProposalList", t("settings.memoryProposals"), rows);
  }

  function drawSwitches({ sessionId, categories, preferences }: MemoryOverview): TemplateResult {
    const rows = categories.map((kind) => {
      const id = `memoryCategory-${kind}`;
      const onChange = (event: Event) => {
        const change = client.setMemoryCategoryEnabled(sessionId, kind, inputOf(event).checked);
        return runAndRefresh(sessionId, change, "settings.memoryCategorySaved");
      };
      const isOn = live(!preferences.disabledKinds.includes(kind));
      const box = html`<input id=${id} type="checkbox" .checked=${isOn} @change=${onChange} />`;
      return row(id, nameOf("settings.memoryCategory.", kind), "", box);
    });
    return card("memoryCategoryList", t("settings.memoryCategories"), rows);
  }

  function drawPage(memory: MemoryOverview): TemplateResult {
    const onClick = () => exportMemory(memory.sessionId);
    return html`<div class="memory-head">
        ${lead(t("settings.memoryDesc"))}${button({ id: "memoryExportBtn", label: t("settings.memoryExport"), onClick })}
      </div>
      ${drawLearned(memory)}${drawProposals(memory)}${drawSwitches(memory)}`;
  }

  return {
    refresh() {
      const sessionId = store.get("activeSessionId");
      if (typeof shown !== "string" && shown.sessionId !== sessionId) shown = "settings.loading";
      return load(sessionId);
    },
    draw: () =>
      typeof shown === "string" ? html`${lead(t("settings.memoryDesc"))}${note(t(shown))}` : drawPage(shown),
  };
}
