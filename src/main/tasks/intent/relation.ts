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

/** How a message stands to the task before it. Only to be asked when there is one. */
export function relationForText(text: string): TaskRelation {
  const message = cleanText(text, READ_CHARS);
  return RELATION_FORMS.find(([, form]) => form.test(message))?.[0] ?? "new";
}

export const isInheritedRelation = (relation: TaskRelation): boolean =>
  relation !== "new" && relation !== "cancel";
