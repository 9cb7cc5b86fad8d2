import type { ToolRecord } from "../../../shared/records/index.ts";
import { readsUserFile } from "../gate/local-answer.ts";
import { isQuestionBack } from "../gate/question-back.ts";
import { isResearch, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { hasSucceeded } from "../ledger/tool-outcome.ts";
import type { AnswerTexts } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";

const PASTED_TEXT_CHARS = 200;
const NAMED_PLACE = /\S\.[a-z]\w{1,4}\b|\b(?:folder|directory)\b|文件夹|目录|مجلد/i;

/** The tools of the file intelligence server, and whatever else is named after reading something out. */
const READING_TOOL = /(?:^|_)(?:read|extract|inspect|query|sample|vision|ocr)(?:_|$)/;

/** What stands in for an answer about content that nobody read. Null when the answer can be true. */
export function safeSourceContentFallback(request: AnswerRequest, texts: AnswerTexts): string | null {
  const { assistant, tools, evidenceSummary } = request;
  const { status } = evidenceSummary.sourceContentCoverage;
  if (status === "complete" || status === "available") return null;
  if (tools.some(mayHaveReadSource) || isQuestionBack(assistant)) return null;
  return status === "partial" ? texts.partlyRead : texts.unread;
}

function mayHaveReadSource(tool: ToolRecord): boolean {
  const event = normalizeToolEvidence(tool);
  if (event.kind === "file_read") return readsUserFile(event);
  const reads =
    event.kind === "command" || isResearch(event) || event.tool === "grep" || READING_TOOL.test(event.tool);
  return event.success && reads;
}

/** Nothing is attached and no file is named: "this document" is a text in the conversation, or a way of speaking. */
export function hasNoSourceToRead({ userText, inputFiles, evidenceSummary, tools }: AnswerRequest): boolean {
  if (!tools.every(hasSucceeded)) return false;
  if (evidenceSummary.sourceContentCoverage.status !== "none" || inputFiles.length > 0) return false;
  return userText.length >= PASTED_TEXT_CHARS || !NAMED_PLACE.test(userText);
}
