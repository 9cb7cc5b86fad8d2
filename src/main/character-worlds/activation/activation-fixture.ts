/*
 * Turns a list of entries and a few overrides into a complete activation input, with fixed values
 * for what the scene leaves out. The book is normalized first and the corpus is built with the
 * resulting scan policy, so both follow the same one.
 */
import { normalizeWorldBookCanonical, type ScanPolicy } from "../world-books/index.ts";
import { buildScanCorpus, type WorldBookActivationInput } from "./index.ts";

/**
 * `corpus` cannot be given, since it is built from the fields below.
 */
export interface Scene extends Partial<Omit<WorldBookActivationInput, "corpus">> {
  /** The user's messages, oldest first. */
  readonly said?: readonly string[];
  /** The sequence number of the newest message. */
  readonly seq?: number;
  readonly scanPolicy?: Partial<ScanPolicy>;
  readonly matchingSources?: Record<string, string>;
  readonly turnId?: string;
}

/** The input of one turn over a book of these entries. */
export function activationInput(entries: readonly object[], scene: Scene = {}): WorldBookActivationInput {
  const {
    said = [""],
    seq = said.length,
    scanPolicy = {},
    matchingSources,
    turnId = "turn",
    ...rest
  } = scene;
  const canonical = normalizeWorldBookCanonical({ name: "Atlas", entries, scanPolicy });
  // Numbers run up to `seq` without gaps: two messages with `seq` 10 get 9 and 10.
  const messages = said.map((text, index) => ({ seq: seq - said.length + index + 1, speakerName: "", text }));
  // `rest` is spread last, so a field given by the scene replaces the default as a whole.
  return {
    bookRevision: { canonical },
    corpus: buildScanCorpus({ messages, matchingSources, scanPolicy: canonical.scanPolicy }),
    seedIdentity: { ownerScope: "owner", sessionId: "session", turnId },
    revisionHash: "revision",
    generationContext: { characterName: "Mira", kind: "normal", greetingIndex: 0 },
    ...rest,
  };
}
