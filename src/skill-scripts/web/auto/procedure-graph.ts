/*
 * Stores web procedure cards in a graph and finds the ones that fit a query. A new card is
 * compared with the stored ones twice, first by the words of its intent and then by its chain of
 * actions; the outcome decides whether it is merged into a node or becomes a node of its own, with
 * or without an edge. Retrieval reads only the nodes and scores their cards by the terms of the
 * query. Merging copies what it changes, so the caller has to keep the graph it gets back.
 */
import { uniqueStrings } from "../../../shared/values/index.ts";
import { type WebProcedureCard, wordsOf } from "./procedure-card.ts";

/** Cards and graphs come from files that an agent keeps, and may lack any field. */
type Card = Partial<WebProcedureCard>;

interface ProcedureNode {
  readonly id: string;
  readonly card: Card;
  readonly parents: readonly string[];
}

type EdgeKind = "specialize" | "alternative";

export interface ProcedureGraph {
  readonly schemaVersion: 1;
  readonly nodes: readonly ProcedureNode[];
  readonly edges: readonly { readonly from: string; readonly to: string; readonly kind: EdgeKind }[];
}

const DEFAULT_LIMIT = 3;
const CONTEXT = { chars: 12, bonus: 0.5 };

export const emptyGraph = (): ProcedureGraph => ({ schemaVersion: 1, nodes: [], edges: [] });

export const intentKey = ({ intent = "" }: Card) => wordsOf(intent).join(" ");

/**
 * Targets don't count here: two cards that both click and then fill have the signature
 * "click>fill", whatever they click on.
 */
export const stepSig = ({ steps = [] }: Card) => steps.map(({ action }) => action).join(">");

/**
 * Where both cards have a plain field, the stored one wins, its id included. Incoming steps
 * replace the stored ones only if there are more of them. An incoming card without a run count
 * stands for one run, so 2 stored runs become 3, and one success is never unlearned.
 */
export function mergeCards(stored: Card, incoming: Card): Card {
  const union = (list: "preconditions" | "completionCriteria" | "pitfalls" | "recovery") =>
    uniqueStrings([...(stored[list] ?? []), ...(incoming[list] ?? [])]);
  const [before, now] = [stored.provenance, incoming.provenance];
  return {
    ...stored,
    preconditions: union("preconditions"),
    completionCriteria: union("completionCriteria"),
    pitfalls: union("pitfalls"),
    recovery: union("recovery"),
    steps: (incoming.steps?.length ?? 0) > (stored.steps?.length ?? 0) ? incoming.steps : stored.steps,
    provenance: {
      source: before?.source || now?.source || "demonstration",
      runs: (before?.runs ?? 0) + (now?.runs || 1),
      success: Boolean(before?.success || now?.success),
    },
  };
}

function freeId(card: Card, nodes: readonly ProcedureNode[]): string {
  const base = card.id || intentKey(card).replaceAll(" ", "-") || "procedure";
  const taken = new Set(nodes.map(({ id }) => id));
  let id = base;
  // If "pay-bill" and "pay-bill-2" are taken, the answer is "pay-bill-3".
  for (let number = 2; taken.has(id); number++) id = `${base}-${number}`;
  return id;
}

/** Answers a new graph. */
export function mergeCardIntoGraph(
  { nodes = [], edges = [] }: Partial<ProcedureGraph>,
  card: Card,
): { graph: ProcedureGraph; action: EdgeKind | "merge" | "add"; nodeId: string } {
  const kin = nodes.filter((node) => intentKey(node.card) === intentKey(card));
  const equal = kin.find((node) => stepSig(node.card) === stepSig(card));
  if (equal) {
    const merged = nodes.map((node) =>
      node === equal ? { ...node, card: mergeCards(node.card, card) } : node,
    );
    return {
      graph: { schemaVersion: 1, nodes: merged, edges: [...edges] },
      action: "merge",
      nodeId: equal.id,
    };
  }
  const id = freeId(card, nodes);
  // The added ">" makes whole actions match: "click>fill" continues "click", but "clicks>fill"
  // doesn't. The first such node in stored order is taken, not the one with the longest chain.
  const parent = kin.find((node) => stepSig(card).startsWith(`${stepSig(node.card)}>`));
  const from = parent ?? kin[0];
  const kind = parent ? "specialize" : "alternative";
  const graph: ProcedureGraph = {
    schemaVersion: 1,
    nodes: [...nodes, { id, card: { ...card, id }, parents: parent ? [parent.id] : [] }],
    edges: from ? [...edges, { from: from.id, to: id, kind }] : [...edges],
  };
  return { graph, action: from ? kind : "add", nodeId: id };
}

/** Chinese has no blanks between its words, so a query in it is compared by pairs of characters. */
function termsOf(query: string): string[] {
  const terms = wordsOf(query).flatMap((word) => word.match(/\p{sc=Han}+|\P{sc=Han}+/gu) ?? []);
  // Four characters ABCD give AB, BC and CD. Runs of one or two characters stay whole, as the test
  // for three below sees to.
  const pairsOf = (term: string) => [...term].slice(1).map((_, at) => [...term].slice(at, at + 2).join(""));
  return [...new Set(terms.flatMap((term) => (/^\p{sc=Han}{3}/u.test(term) ? pairsOf(term) : [term])))];
}

/** The best matches first. */
export function retrieveCards(
  { nodes = [] }: Partial<ProcedureGraph>,
  query = "",
  { limit = 0, pageContext = "" }: { limit?: number; pageContext?: string } = {},
): Card[] {
  const terms = termsOf(query);
  const isOnPage = (precondition: string) =>
    pageContext !== "" &&
    pageContext.toLowerCase().includes(precondition.toLowerCase().slice(0, CONTEXT.chars));
  // Each term found counts 1, and a matching precondition adds 0.5 once. So the page decides
  // between cards with equally many terms but never outweighs a further term. It is enough by
  // itself to get a card above zero.
  const scoreOf = (card: Card) => {
    const text = [intentKey(card), ...(card.steps ?? []).map(({ target }) => target)].join(" ").toLowerCase();
    return (
      terms.filter((term) => text.includes(term)).length +
      (card.preconditions?.some(isOnPage) ? CONTEXT.bonus : 0)
    );
  };
  // The sort is stable, so cards with equal scores keep the order of the graph. A limit of 0 means
  // the default.
  return nodes
    .map(({ card }) => ({ card, score: scoreOf(card) }))
    .filter(({ score }) => score > 0)
    .sort((left, right) => right.score - left.score)
    .slice(0, limit || DEFAULT_LIMIT)
    .map(({ card }) => card);
}
