import type { TaskRelation } from "../../../shared/records/index.ts";
import { cleanText } from "../../../shared/values/index.ts";

const READ_CHARS = 2000;

/** The first that matches decides. All but a correction must open the message. */
const RELATION_FORMS: readonly (readonly [TaskRelation, RegExp])[] = [
  ["new", /^(?:新任务|另外?一个任务|换个任务|接下来新做|مهمة جديدة)(?:[\s：:，,。.！!？?،]|$)/],
  ["new", /^(?:new|another) task\b/i],
  [
    "cancel",
    /^(?:算了|不用了|先停|停止|取消|别做了|不要继续|cancel|stop|never mind|توقف)(?:[\s，,。.！!？?،]|$)/i,
  ],
  ["correct", /不是这个意思|理解错了|搞错了|答错了|方向错了|纠正一下|我的意思是|不是.+而是/],
  ["correct", /not what i mean|you misunderstood|correction\s*:|ليس هذا ما أقصد/i],
  [
    "continue",
    /^(?:继续|接着|往下|continue|go on|keep going|proceed|تابع|استمر|واصل)(?:[\s，,。.！!？?،]|$)/i,
  ],
  [
    "continue",
    /^(?:继续(?:之前|上面|按|把|完成|推进|优化|实现|修复)|(?:继续|接着|往下)做|(?:继续|接着|按照?|基于|沿着)刚才)/,
  ],
  [
    "refine",
    /^(?:改成|改为|换成|调整[为成]|再加|[再更]详细|再具体|(?:详细|具体|深入)一点|加上|补上|补充|去掉|删掉)/,
  ],
  [
    "refine",
    /^(?:不要|必须|重点|只要|只算|按|现在(?:可以|允许)|make it|change it|also add|remove|instead|اجعله)/i,
  ],
];

/** Forms of speaking about work that is there already. */
const EARLIER_WORK = [
  /^(?:(?:ok(?:ay)?|great|good|nice|thanks|thank you|please|now|and|but|then|so|can you|could you)[\s,.!]+)*(?:add|change|rename|remove|delete|undo|revert|update|adjust|increase|reduce|replace|move|keep|make (?:it|the|them|that)|(?:what|how) about|it|they)\b/i,
  /\b(?:again|too|as well|also|still|instead|the same|you (?:just )?(?:made|wrote|built|created|changed|added|did))\b/i,
  /\b(?:fix|run|test|check|change|open|move|send|save|explain) (?:it|them|that|this|these|those)\b/i,
  /^(?:(?:好的?|谢谢|那|请)[，,\s]*)*(?:把|再|还|也|又|然后|顺便|换|改|加|删|给.{1,12}[加换改])/,
  /它|刚才|上面的|之前的|仍然|重新|你(?:刚|写|做|改|生成)|还是(?:不|没|报错|一样)|也(?:要|改|加|换)/,
  /^(?:أضف|غيّر|احذف|ثم)|أيضا|كذلك|مرة أخرى|ما زال|لا يزال|بدلا/,
];

/** "Now add a search field" names no relation, and is no task of its own either. */
export const speaksOfEarlierWork = (text: string): boolean => EARLIER_WORK.some((form) => form.test(text));

/** How a message stands to the task before it. Only to be asked when there is one. */
export function relationForText(text: string): TaskRelation {
  const message = cleanText(text, READ_CHARS);
  return RELATION_FORMS.find(([, form]) => form.test(message))?.[0] ?? "new";
}

export const isInheritedRelation = (relation: TaskRelation): boolean =>
  relation !== "new" && relation !== "cancel";
