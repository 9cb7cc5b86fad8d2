import { distinct } from "../../../shared/values/index.ts";
import { loopRounds } from "../../base/index.ts";
import { sentencesOf } from "../text-forms.ts";
import type { Page, Passage, Passages } from "./passages.ts";
import { withoutLinks } from "./source-urls.ts";
import { termsOf } from "./terms.ts";

/** Some 6,000 tokens: little beside what the turn itself has read. */
const ENOUGH_BYTES = 24_000;
/** For a long report, of which each sentence needs its passage. */
const MAX_BYTES = 60_000;
const MAX_SENTENCES = 200;
const PASSAGES_PER_SENTENCE = 3;
/** Stands where passages are left out. */
const GAP = "[…]";

/**
 * The sources as whoever compares an answer with them gets to see them: all where they are short. Of longer ones it takes
 * what is nearest to each sentence of the answer, then what stands around it, so that whatever decides on a sentence is
 * there.
 */
export async function excerptsFor(answer: string, question: string, passages: Passages): Promise<Page[]> {
  const { all } = passages;
  const chosen = sizeOf(all) > ENOUGH_BYTES ? await choose(answer, question, passages) : new Set(all);
  return distinct(all.map(({ page }) => page)).flatMap((page) => {
    const ofPage = all.filter((passage) => passage.page === page);
    const shown = ofPage.filter((passage) => chosen.has(passage));
    if (shown.length === 0) return [];
    return [{ ...page, text: joined(shown, ofPage.length) }];
  });
}

const sizeOf = (passages: readonly Passage[]) =>
  passages.reduce((size, { text }) => size + Buffer.byteLength(text), 0);

async function choose(answer: string, question: string, passages: Passages): Promise<Set<Passage>> {
  const about = termsOf(question);
  const nearest: Passage[][] = [];
  const sentences = sentencesOf(withoutLinks(answer)).filter((sentence) => sentence.trim());
  for (const sentence of sentences.slice(0, MAX_SENTENCES)) {
    await loopRounds.giveWay();
    nearest.push(passages.nearestTo(termsOf(sentence), PASSAGES_PER_SENTENCE, about));
  }
  nearest.push(passages.nearestTo(about, PASSAGES_PER_SENTENCE));

  const chosen = new Set<Passage>();
  const take = (some: readonly Passage[], limit: number) => {
    let room = limit - sizeOf([...chosen]);
    for (const passage of some) {
      if (chosen.has(passage)) continue;
      room -= Buffer.byteLength(passage.text);
      if (room < 0) return;
      chosen.add(passage);
    }
  };
  take(
    nearest.flatMap(([first]) => first ?? []),
    MAX_BYTES,
  );
  take(nearest.flat(), ENOUGH_BYTES);
  const { all } = passages;
  const found = new Set(chosen);
  const pages = new Set([...found].map(({ page }) => page));
  const titles = all.filter(({ page, place }) => place === 0 && pages.has(page));
  const beside = all.filter((_, at) => [all[at - 1], all[at + 1]].some((next) => next && found.has(next)));
  take([...titles, ...beside], ENOUGH_BYTES);
  return chosen;
}

function joined(shown: readonly Passage[], count: number): string {
  let next = 0;
  const parts = shown.map(({ text, place }) => {
    const isNext = place === next;
    next = place + 1;
    return isNext ? text : `\n${GAP}\n${text}`;
  });
  return `${parts.join("")}${next < count ? `\n${GAP}` : ""}`.trim();
}
