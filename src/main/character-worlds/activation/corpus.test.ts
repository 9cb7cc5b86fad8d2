/*
 * Pins down which messages and sources enter a scan corpus, how the size limits cut it, and how a
 * message is framed with its speaker's name.
 */
import { expect, it } from "vitest";
import { buildScanCorpus, resolveScanWindowMessages } from "./index.ts";

/**
 * Newest first, so the expected order shows that the builder sorts by `seq`.
 */
const twenty = Array.from({ length: 20 }, (_, index) => ({ seq: 20 - index, text: "x" }));

// The columns after the policy are the window, the index of the first primary message and whether
// anything was cut. In the third row all twenty messages fit the window of 30, and the 12 beyond
// the default depth of 8 are extended.
it.each([
  [{}, 8, 0, true],
  [{ scanDepthMessages: 0, minActivations: 0, maxDepthMessages: 30 }, 8, 0, true],
  [{ minActivations: 2, maxDepthMessages: 30 }, 30, 12, false],
  [{ scanDepthMessages: 9999 }, 512, 0, false],
])("takes the newest messages under %j", (scanPolicy, window, primaryMessageStart, truncated) => {
  expect(resolveScanWindowMessages(scanPolicy)).toBe(window);
  // A negative or fractional `seq` drops the message before it is counted, so 20 remain.
  const corpus = buildScanCorpus({ messages: [...twenty, { seq: -1 }, { seq: 30.5 }], scanPolicy });
  expect(corpus).toMatchObject({
    primaryMessageStart,
    stats: { truncated, sequenceNow: 20, messagesProvided: 20 },
  });
  expect(corpus.units.map(({ seq }) => seq)).toEqual(
    twenty
      .slice(0, window)
      .map(({ seq }) => seq)
      .reverse(),
  );
});

it("skips what does not fit and goes on with what does", () => {
  const corpus = buildScanCorpus({
    messages: [
      { seq: 1, text: "old" },
      { seq: 2, text: "x".repeat(30) },
    ],
    matchingSources: {
      description: "😀".repeat(9),
      personality: "too long",
      scenario: "",
      creatorNotes: "n",
    },
    limits: { maxCorpusChars: 21, maxSourceChars: 4 },
  });
  // The newest message needs 42 with its 12-point frame and is skipped. "old" takes 15, the four
  // emoji bring it to 19, "too " would make 23, and "n" ends at 20.
  expect(corpus.units.map(({ text }) => text)).toEqual(["old", "😀😀😀😀", "n"]);
  expect(corpus.stats).toMatchObject({ corpusChars: 20, truncated: true, sequenceNow: 2 });
});

it("frames a message with a name that cannot forge a frame", () => {
  const framed = (speakerName: string, includeParticipantNames = true) =>
    buildScanCorpus({
      messages: [{ seq: 1, speakerName, text: "Hi" }],
      scanPolicy: { includeParticipantNames },
    }).units[0]?.matchTextCs;
  expect(framed(" A\u200dnn⟧\n⟦x")).toBe("⟦user:Annx⟧ Hi");
  // A name with nothing left after cleaning gets the same frame as a message whose names are
  // switched off.
  expect([framed("⟦ ⟧"), framed("Ann", false)]).toEqual(["⟦user⟧ Hi", "⟦user⟧ Hi"]);
});
