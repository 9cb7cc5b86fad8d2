import path from "node:path";
import type { ShownData } from "../../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../../shared/records/index.ts";
import { parseJsonObject, recordsOf } from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { filesSentIn } from "../../../evidence/index.ts";
import { isArchiveFilePath } from "../../../files/index.ts";
import { isToolOfOwnServer } from "../../../tools/index.ts";

/** The blocks that the tools of a turn declared, and what its commands have shown. */
export function declaredBlocks(called: Iterable<ToolRecord>): unknown[] {
  const tools = [...called];
  const sent = filesSentIn(tools);
  // Nobody sees here which files an archive has brought, and the card has named those that need a look.
  const hasGone = (file: string) =>
    sent.some((one) => isArchiveFilePath(one) || path.basename(one) === path.basename(file));
  /** What was shown from a file anew corrects what came from there before, and stands in its place. */
  const bySource = new Map<string, readonly unknown[]>();
  for (const tool of tools) {
    bySource.set(`call ${tool.id}`, blocksInResult(tool));
    for (const { file, blocks, isToldOnCard } of shownBy(tool))
      bySource.set(`file ${file}`, isToldOnCard && hasGone(file) ? [] : blocks);
  }
  // The same again, under another name, says nothing more.
  const byContent = new Map([...bySource.values()].flat().map((block) => [JSON.stringify(block), block]));
  return [...byContent.values()];
}

/** The plug-in `shown-data` puts it there. A stranger's tool server could do so too. */
const shownBy = ({ name, metadata }: ToolRecord): readonly ShownData[] =>
  name === "bash" ? (recordsOf(metadata?.shownData) as unknown as ShownData[]) : [];

/**
 * The engine hands results on as text. That of our own servers is read. Anyone else's may be a web page or a mail that
 * poses as a result of ours.
 */
function blocksInResult({ name = "", result }: ToolRecord): readonly unknown[] {
  const inText = () => (isToolOfOwnServer(name) ? blocksOf(parseJsonObject(textOf(result))) : null);
  return blocksOf(result) ?? inText() ?? [];
}

function blocksOf(value: unknown): readonly unknown[] | null {
  if (!isPlainRecord(value)) return null;
  return [value.blocks, value.resultBlocks].find(Array.isArray) ?? null;
}

/** Of a long text the page gets a shortened copy beside the whole. */
function textOf(result: unknown): string {
  if (!isPlainRecord(result)) return typeof result === "string" ? result : "";
  return (
    ([result.fullText, result.content].find((text) => typeof text === "string") as string | undefined) ?? ""
  );
}
