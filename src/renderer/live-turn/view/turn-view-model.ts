import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { isImageResultBlock, mergeTurnResultBlocks, shouldHideImageResultBlock } from "./artifact-blocks.ts";
import { endingOf } from "./ending.ts";
import {
  addMedia,
  collectHoistableMedia,
  escapeGeneratedMediaMarkers,
  groupHoistableMediaBlocks,
  hasGeneratedMediaMarkup,
  mediaEchoedInAnswer,
  picturesOf,
  picturesToLeaveOut,
  stripGeneratedMediaMarkers,
} from "./generated-media.ts";
import { inlineImageKeyForContentBlocks, inlineImagesForNarrative } from "./inline-images.ts";
import { resolveAssistantStreamText, shouldShowNarrative } from "./narrative-policy.ts";
import { buildPromptViewModel } from "./prompt-model.ts";
import type { ArtifactsView, NarrativeView, TurnViewModel } from "./types.ts";

function narrativeView(turn: LiveTurn, raw: string): NarrativeView {
  const { contentBlocks, final } = turn;
  const readable = hasGeneratedMediaMarkup(raw) ? stripGeneratedMediaMarkers(raw) : raw;
  const text = escapeGeneratedMediaMarkers(readable);
  const showText = text !== "" && shouldShowNarrative(turn, raw);
  const inlineImages = inlineImagesForNarrative(contentBlocks);
  const inlineImageKey = inlineImageKeyForContentBlocks(contentBlocks);
  const hasInlineImages = inlineImages.length > 0;
  const ending = endingOf(turn).lines;
  return {
    text,
    ending,
    key: [text, final?.type ?? "", JSON.stringify(ending), contentBlocks.length, inlineImageKey].join("|"),
    showText,
    visible: showText || hasInlineImages || ending.length > 0,
    hasInlineImages,
    contentBlocks,
    inlineImageKey,
    inlineImages,
  };
}

function artifactsView(
  turn: LiveTurn,
  raw: string,
  { hasInlineImages, showText }: NarrativeView,
): ArtifactsView {
  const resultBlocks = mergeTurnResultBlocks(turn.resultBlocks, turn.artifacts);
  const hoistedMedia = collectHoistableMedia(turn);
  addMedia(hoistedMedia, mediaEchoedInAnswer(raw));
  const shown = picturesOf(showText ? raw : "");
  const leftOut = picturesToLeaveOut(shown, hoistedMedia);
  const hoistedMediaGroups = groupHoistableMediaBlocks(hoistedMedia, leftOut);
  const hoisted = new Set(hoistedMediaGroups.flatMap(({ files }) => files.map(({ path }) => path)));
  const isInAnswer = (block: ResultBlock) =>
    isImageResultBlock(block) && [block.path, block.relativePath].some((name) => shown.has(textOf(name)));
  return {
    resultBlocks,
    visibleResultBlocks: resultBlocks.filter(
      (block) =>
        !shouldHideImageResultBlock(block, { hasInlineImages }) &&
        !isInAnswer(block) &&
        !leftOut.has(textOf(block.path)) &&
        !hoisted.has(textOf(block.path)),
    ),
    hoistedMedia,
    hoistedMediaGroups,
  };
}

/** What an article shows of a turn. A turn that is over is sealed, unless the caller says otherwise. */
export function buildTurnViewModel(
  turn: LiveTurn,
  { sealed = turn.final !== null }: { sealed?: boolean } = {},
): TurnViewModel {
  const rawAssistantText = resolveAssistantStreamText(turn);
  const narrative = narrativeView(turn, rawAssistantText);
  return {
    turnId: turn.turnId,
    sealed,
    articleClassFlags: {
      isSealed: sealed,
      isLive: !sealed,
      isWorking: !sealed && turn.phase === "starting",
    },
    rawAssistantText,
    narrative,
    artifacts: artifactsView(turn, rawAssistantText, narrative),
    prompts: buildPromptViewModel(turn),
  };
}
