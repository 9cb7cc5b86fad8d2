import type { ToolRecord } from "../../../shared/records/index.ts";
import { readsUserFile } from "../gate/local-answer.ts";
import { isQuestionBack } from "../gate/question-back.ts";
import { isResearch, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import type { AnswerTexts } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";

const PASTED_TEXT_CHARS = 200;

/** The tools of the file intelligence server, and whatever else is named after reading something out. */
const READING_TOOL = /(?:^|_)(?:read|extract|inspect|query|sample|vision|ocr)(?:_|$)/;

/** What stands in for an answer about content that nobody read. Null when the answer can be true. */
export function safeSourceContentFallback(request: AnswerRequest, texts: AnswerTexts): string | null {
  const { assistant, tools, userText, inputFiles, evidenceSummary } = request;
  const { status } = evidenceSummary.sourceContentCoverage;
  if (status === "complete" || status === "available") return null;
  if (tools.some(mayHaveReadSource) || isQuestionBack(assistant)) return null;
  if (status === "none" && inputFiles.length === 0 && bringsItsSource(userText)) return null;
  return status === "partial" ? texts.partlyRead : texts.unread;
}

function mayHaveReadSource(tool: ToolRecord): boolean {
  const event = normalizeToolEvidence(tool);
  if (event.kind === "file_read") return readsUserFile(event);
  const reads =
    event.kind === "command" || isResearch(event) || event.tool === "grep" || READING_TOOL.test(event.tool);
  return event.success && reads;
}

/** It is long, or goes on behind a colon with something other than a file's name. */
function bringsItsSource(message: string): boolean {
  return (
    message.length >= PASTED_TEXT_CHARS ||
    (/[:：\n]\s*\S/.test(message) && !/\.[a-z]\w{1,4}\W*$/i.test(message))
  );
}
