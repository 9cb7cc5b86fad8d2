import { promptOf } from "../texts.ts";
import { MORE_OF_IT, readSchedule } from "./parse.ts";

const WISH = /^(?:以后|从现在起|请|麻烦|帮我|请帮我|的|[,，\s])+/;
const CREATION_PHRASES = [
  /^(?:好的|可以|请|麻烦|帮我|为我|给我|我来|让我)?\s*(?:创建|建立|新增|设置|安排|配置|生成)(?:一个|一条|的|\s)*(?:定时|自动|计划|任务|提醒)(?:定时|自动|计划|任务|提醒|的|\s)*/,
  /^(?:定时|自动|计划)?任务[:：\s]+/,
];
/** Chinese has no blanks for the schedule to leave behind. */
const LEFT_BLANK = /(?<=[\p{Script=Han}，。：]) +| +(?=[\p{Script=Han}，。：])/gu;

const tidy = (text: string) =>
  text
    .replace(/^[，,。.:：;；\s]+|[，,。.;；\s]+$/g, "")
    .replace(/ +(?=[,.;!?])/g, "")
    .replace(/ {2,}/g, " ");

/** What is left of a request without its schedule: the whole of it, where the grammar reads none. */
export function sanitizeScheduledTaskPrompt(request: string): string {
  const text = promptOf(request);
  const read = readSchedule(text);
  if (!read.ok) return text;
  const stripped = tidy(read.rest.replace(LEFT_BLANK, "").replace(MORE_OF_IT, "")).replace(WISH, "");
  return (
    tidy(CREATION_PHRASES.reduce((rest, phrase) => rest.replace(phrase, ""), stripped)) || stripped || text
  );
}
