import { clamp } from "../../../../shared/values/index.ts";
import type { InteractionCandidate, ScanPageRecord } from "../../model/index.ts";
import { recordId, stableHash } from "../common/texts.ts";
import type { ReadPage } from "./page-record.ts";
import type { EmitProgress } from "./scan-progress.ts";
import type { ScanTab } from "./scan-tab.ts";

const stateKey = ({ url, fingerprint }: ScanPageRecord) => stableHash([url, fingerprint]);

const interactionKey = ({ urlPattern }: ScanPageRecord, { text, role, reason, url }: InteractionCandidate) =>
  stableHash([urlPattern, text, role, reason, url]);

function foundByClick(
  found: ReadPage,
  from: ScanPageRecord,
  { scanId, text, reason }: InteractionCandidate,
): ReadPage {
  const record: ScanPageRecord = {
    ...found.record,
    id: recordId(from.id, scanId, found.record.fingerprint),
    source: "interactive-readonly",
    sourceInteraction: { fromPageId: from.id, fromUrl: from.url, scanId, label: text, reason },
  };
  return { ...found, record };
}

/** Opens menus, tabs and details. What was clicked or seen on one page is not tried again on the next of its kind. */
export class Exploration {
  readonly #tab: Pick<ScanTab, "click">;
  readonly #emit: EmitProgress;
  readonly #seenStates = new Set<string>();
  readonly #tried = new Set<string>();
  readonly #clickedTexts = new Set<string>();

  constructor(tab: Pick<ScanTab, "click">, emit: EmitProgress) {
    this.#tab = tab;
    this.#emit = emit;
  }

  /** At most `remaining` new pages. The tab stays wherever the last click left it. */
  async explore(start: ReadPage, remaining: number): Promise<ReadPage[]> {
    const { url, interactionCandidates } = start.record;
    const candidates = Math.min(interactionCandidates.length, 24);
    if (candidates > 0) this.#emit("interactive_candidates", { url, candidates, remaining });
    this.#seenStates.add(stateKey(start.record));
    const found: ReadPage[] = [];
    let current = start;
    for (let attempt = 0; attempt < clamp(6 * remaining, 1, 80) && found.length < remaining; attempt++) {
      const from = current.record;
      const untried = current.safeClicks
        .slice(0, 32)
        .filter((one) => !this.#tried.has(interactionKey(from, one)));
      // The menu of a single page stands on all its pages, and each entry leads to the same place from everywhere.
      const candidate = untried.find(({ text }) => !this.#clickedTexts.has(text)) ?? untried[0];
      if (!candidate) break;
      this.#tried.add(interactionKey(from, candidate));
      this.#clickedTexts.add(candidate.text);
      const next = await this.#tab.click(candidate.scanId).catch(() => null);
      // After a failure nobody knows what the scan ids mark. A password field is left to the crawl's own test.
      if (!next || next.showsPasswordField) break;
      current = next;
      if (this.#seenStates.has(stateKey(next.record))) continue;
      this.#seenStates.add(stateKey(next.record));
      found.push(foundByClick(next, from, candidate));
      this.#emit("interactive_page", { fromUrl: url, label: candidate.text, pagesDiscovered: found.length });
    }
    return found;
  }
}
