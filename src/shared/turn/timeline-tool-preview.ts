import type { JobTool } from "../engine-plugins/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  parseJson,
  shorten,
  textOf,
} from "../values/index.ts";
import { isCharacterDraftTool } from "./character-draft-tool.ts";
import { isLearnedSystemTool, learnedToolWords } from "./learned-tool.ts";
import { ownToolOf } from "./own-tool-servers.ts";
import { mailRecipients, readToolInput } from "./tool-input.ts";
import { writtenFiles } from "./written-files.ts";

type MailTool = "list_mail_accounts" | "search_mail" | "read_mail" | "save_attachment" | "send_mail";
type AskingTool = "tovix_schedule_card" | "reminder" | "tovix_schedule_list" | "tovix_remember";
type BrokerTool =
  | "tovix_intent_contract_commit"
  | "tovix_legal_search"
  | "tovix_capability_list"
  | "tovix_capability_status"
  | "tovix_learn_web_system"
  | "tovix_character_read"
  | "runtime_pack_list"
  | "runtime_pack_install";
type BrowserStep = "browserOpen" | "browserPress" | "browserFill" | "browserLook";

/** How a call is called, in one language, that makes an image, a video, speech or a character, or that a tool server of ours takes. */
type PreviewWords = Readonly<
  Record<
    | "image"
    | "video"
    | "speech"
    | "character"
    | "largeFile"
    | "files"
    | BrowserStep
    | MailTool
    | JobTool
    | AskingTool
    | BrokerTool,
    string
  >
>;

export type MediaPreviewLabels = PreviewWords & {
  /** What a learned web system itself calls what a tool does there. Only the main process can look it up. */
  readonly learnedTool?: (name: string) => string;
};

export const MEDIA_PREVIEW_LABELS = {
  "zh-CN": {
    image: "生成图片",
    video: "生成视频",
    speech: "生成语音",
    character: "保存角色草稿",
    browserOpen: "在浏览器中打开",
    browserPress: "在网页上点击",
    browserFill: "填写网页",
    browserLook: "查看网页",
    tovix_intent_contract_commit: "记下任务要点：",
    tovix_legal_search: "查找法律条文：",
    tovix_capability_list: "查看可用的能力：",
    tovix_capability_status: "查看一项能力是否可用：",
    tovix_learn_web_system: "准备学习网页系统：",
    runtime_pack_list: "查看可选组件",
    runtime_pack_install: "安装可选组件",
    largeFile: "查看文件",
    files: "{count} 个文件",
    list_mail_accounts: "列出邮箱账号",
    search_mail: "搜索邮件",
    read_mail: "阅读邮件",
    save_attachment: "从邮件保存",
    send_mail: "发送邮件：",
    job_start: "启动后台任务",
    job_status: "查看后台任务",
    job_logs: "读取后台任务的输出",
    job_stop: "停止后台任务",
    job_list: "列出后台任务",
    tovix_schedule_card: "准备定时任务：",
    reminder: "准备提醒：",
    tovix_schedule_list: "查看定时任务",
    tovix_character_read: "查看我的角色",
    tovix_remember: "建议记住：",
  },
  en: {
    image: "Generate image",
    video: "Generate video",
    speech: "Generate speech",
    character: "Save character draft",
    browserOpen: "Open in the browser:",
    browserPress: "Click on the page:",
    browserFill: "Fill in on the page:",
    browserLook: "Look at the page",
    tovix_intent_contract_commit: "Note what is to be done:",
    tovix_legal_search: "Search the law:",
    tovix_capability_list: "Look up what can be done here:",
    tovix_capability_status: "Check whether something can be done here:",
    tovix_learn_web_system: "Prepare to learn a web system:",
    runtime_pack_list: "Look up optional components",
    runtime_pack_install: "Install an optional component",
    largeFile: "Look into file",
    files: "{count} files",
    list_mail_accounts: "List mail accounts",
    search_mail: "Search mail",
    read_mail: "Read mail",
    save_attachment: "Save from mail",
    send_mail: "Send mail:",
    job_start: "Start background job",
    job_status: "Check background job",
    job_logs: "Read output of background job",
    job_stop: "Stop background job",
    job_list: "List background jobs",
    tovix_schedule_card: "Prepare scheduled task:",
    reminder: "Prepare reminder:",
    tovix_schedule_list: "List scheduled tasks",
    tovix_character_read: "Look up your characters",
    tovix_remember: "Suggest to remember:",
  },
  ar: {
    image: "إنشاء صورة",
    video: "إنشاء فيديو",
    speech: "إنشاء صوت",
    character: "حفظ مسودة شخصية",
    browserOpen: "فتح في المتصفح:",
    browserPress: "النقر في الصفحة:",
    browserFill: "التعبئة في الصفحة:",
    browserLook: "الاطلاع على الصفحة",
    tovix_intent_contract_commit: "تدوين المطلوب:",
    tovix_legal_search: "البحث في القوانين:",
    tovix_capability_list: "الاطلاع على ما يمكن فعله هنا:",
    tovix_capability_status: "التحقق من إمكان فعل شيء هنا:",
    tovix_learn_web_system: "التحضير لتعلم نظام ويب:",
    runtime_pack_list: "الاطلاع على المكوّنات الاختيارية",
    runtime_pack_install: "تثبيت مكوّن اختياري",
    largeFile: "فحص الملف",
    files: "الملفات: {count}",
    list_mail_accounts: "عرض حسابات البريد",
    search_mail: "البحث في البريد",
    read_mail: "قراءة رسالة",
    save_attachment: "حفظ من البريد",
    send_mail: "إرسال رسالة:",
    job_start: "بدء مهمة خلفية",
    job_status: "فحص مهمة خلفية",
    job_logs: "قراءة مخرجات مهمة خلفية",
    job_stop: "إيقاف مهمة خلفية",
    job_list: "عرض المهام الخلفية",
    tovix_schedule_card: "تحضير مهمة مجدولة:",
    reminder: "تحضير تذكير:",
    tovix_schedule_list: "عرض المهام المجدولة",
    tovix_character_read: "الاطلاع على شخصياتك",
    tovix_remember: "اقتراح للتذكر:",
  },
} as const satisfies Record<string, MediaPreviewLabels>;

/** The skill that a command runs, or the skill's own script. */
const MEDIA_COMMANDS: readonly (readonly [keyof PreviewWords, RegExp])[] = [
  ["image", /tovix-image-generation|generate-image\.[cm]?[jt]s/],
  ["video", /tovix-video-generation|generate-video\.[cm]?[jt]s/],
  ["speech", /tovix-speech-generation|generate-speech\.[cm]?[jt]s/],
];

/** The two full paths would fill the line before it names the script. */
const SKILL_SCRIPT_RUN =
  /"[^"$`]*[/\\]runtime-bin[/\\]node(?:\.\w+)?" "[^"$`]*[/\\]tovix-config[/\\]skills[/\\][\w-]+[/\\]scripts[/\\]([\w.-]+)"/g;

export const runsSkillScript = (command: string): boolean => command.search(SKILL_SCRIPT_RUN) >= 0;

const PREVIEW_MAX = 160;
const SUBJECT_MAX = 260;
const NAME_MAX = 80;

/** Where tools say in words what a call is about, the most telling first. */
const TEXT_KEYS = [
  "subject",
  "description",
  "prompt",
  "instructions",
  "query",
  "title",
  "message",
  "activeForm",
];
const TODO_KEYS = ["content", "subject", "title", "description", "activeForm"];

const WRITING_VERBS: Readonly<Record<string, string>> = {
  write: "Write",
  edit: "Edit",
  multiedit: "MultiEdit",
  notebookedit: "NotebookEdit",
  apply_patch: "Edit",
  patch: "Edit",
};

/** The label of a command that runs a media skill; "" for any other. */
export function mediaGenerationPreview(
  command: string,
  labels: MediaPreviewLabels = MEDIA_PREVIEW_LABELS.en,
): string {
  const kind = MEDIA_COMMANDS.find(([, pattern]) => pattern.test(command))?.[0];
  return kind ? labels[kind] : "";
}

export function looksLikeJsonPreview(text: string): boolean {
  const trimmed = text.trim();
  return /^[{[]/.test(trimmed) && parseJson(trimmed) !== undefined;
}

/** What a tool call is about, in one short line. */
export function buildToolPreviewLabel(
  name: string | undefined,
  input: LooseRecord | null | undefined,
  mediaLabels: MediaPreviewLabels = MEDIA_PREVIEW_LABELS.en,
): string {
  const tool = name || "Tool";
  const given = input ?? {};
  return (
    knownToolLabel(tool, given, mediaLabels) ||
    ownPreview(given) ||
    cut(firstText(given, TEXT_KEYS)) ||
    todoSummary(given.todos) ||
    statusTick(given) ||
    commandLabel(readToolInput(given, "command") || textOf(given.script), mediaLabels) ||
    withSubject(tool, readToolInput(given, "filePath")) ||
    cut(tool, NAME_MAX)
  );
}

/** The same for a call whose input may still be streaming in. */
export function toolPreview(
  tool: { readonly name?: string; readonly input?: LooseRecord | null; readonly partialJson?: string },
  mediaLabels: MediaPreviewLabels,
): string {
  const { name, input, partialJson = "" } = tool;
  // Half an input can't be read, and trying at every piece would take longer and longer.
  const streamed = !hasKeys(input) && /\}\s*$/.test(partialJson) ? parseJson(partialJson) : undefined;
  return buildToolPreviewLabel(name, isPlainRecord(streamed) ? streamed : input, mediaLabels);
}

export const hasKeys = (value: LooseRecord | null | undefined): boolean =>
  Boolean(value && Object.keys(value).length > 0);

function knownToolLabel(tool: string, input: LooseRecord, mediaLabels: MediaPreviewLabels): string {
  const lower = tool.toLowerCase();
  if (lower === "bash")
    return (
      webScriptLabel(readToolInput(input, "command")) ||
      cut(textOf(input.description)) ||
      commandLabel(readToolInput(input, "command"), mediaLabels)
    );
  if (lower === "websearch") return withSubject("WebSearch", textOf(input.query));
  if (lower === "webfetch") return withSubject("WebFetch", shortAddress(textOf(input.url)));
  if (lower === "skill") return withSubject("Skill", textOf(input.name).replace(/^tovix-/, ""));
  if (isCharacterDraftTool(lower))
    return cut(`${mediaLabels.character} ${textOf(fieldsOf(input.canonical).name)}`);
  const own = ownToolOf(lower);
  if (own) return ownToolLabel(own, input, mediaLabels);
  // Its arguments are the fields of a record, whose "title" or "description" says nothing about the call.
  if (isLearnedSystemTool(lower))
    return mediaLabels.learnedTool?.(lower) || ownPreview(input) || learnedToolWords(lower);
  if (lower === "glob" || lower === "grep") return withSubject(tool, textOf(input.pattern));
  if (lower === "read") return withSubject("Read", readToolInput(input, "filePath"));
  const verb = WRITING_VERBS[lower];
  return verb ? withSubject(verb, changedFiles(input, mediaLabels)) : "";
}

/** The path of one file, how many of several. */
function changedFiles(input: LooseRecord, { files }: MediaPreviewLabels): string {
  const [first, ...others] = writtenFiles(input);
  return others.length > 0 ? files.replace("{count}", String(others.length + 1)) : (first?.path ?? "");
}

function ownToolLabel(
  { server, tool }: NonNullable<ReturnType<typeof ownToolOf>>,
  input: LooseRecord,
  mediaLabels: MediaPreviewLabels,
): string {
  if (server.wording === "largeFile")
    return withSubject(mediaLabels.largeFile, fileNameIn(readToolInput(input, "filePath")));
  const named = input.reminds === true ? "reminder" : tool;
  const words = server.wording === "browser" ? browserStep(tool) : named;
  if (!Object.hasOwn(mediaLabels, words)) return "";
  const label = mediaLabels[words as keyof PreviewWords];
  // A newsletter's readers must leave room for its subject.
  const recipients = cut(mailRecipients(input).replace(/(?<=^|, )\/[^@,]*\//, ""));
  const subject = [recipients, jobSubject(input) || shortAddress(firstText(input, OWN_SUBJECT_KEYS))]
    .filter(Boolean)
    .join(" · ");
  return withSubject(label, subject) || label.replace(/[:：]$/, "");
}

/** What a call of ours is about, in the words of its input. */
const OWN_SUBJECT_KEYS = [
  ...["subject", "from", "text", "filename", "title", "rule"],
  ...["url", "element", "query", "objective"],
];

const BROWSER_STEPS: readonly (readonly [BrowserStep, RegExp])[] = [
  ["browserOpen", /navigate|tab/],
  ["browserFill", /type|fill|select|upload/],
  ["browserPress", /click|press|drag|drop|hover|dialog|mouse/],
];

const browserStep = (tool: string): BrowserStep =>
  BROWSER_STEPS.find(([, pattern]) => pattern.test(tool))?.[0] ?? "browserLook";

const shortAddress = (text: string): string => text.replace(/^https?:\/\/(?=\S+$)/, "").replace(/\/$/, "");

const fileNameIn = (path: string): string => path.replace(/^.*[/\\](?=.)/, "");

/** What a shell does before it starts the program by which the user knows a job. */
const PREPARATION = /^\s*(?:(?:export|cd)\s(?:"[^"]*"|'[^']*'|[^"';&|\n])*(?:;|&&|\n)\s*)+(?:exec\s+)?(?=\S)/;

/** What a job makes says more than its command, which for two films begins alike. */
export function jobName({ command, args, outputFiles }: LooseRecord): string {
  const files = listOf(outputFiles).map((file) => fileNameIn(textOf(file)));
  const line = [command, ...listOf(args)].map(textOf).join(" ");
  const [, named = ""] = (runsSkillScript(line) && /\s--name "([^"]+)"/.exec(line)) || [];
  return files.join(", ") || named || line.replace(PREPARATION, "").replace(SKILL_SCRIPT_RUN, "$1");
}

/** A job that nobody has named has a number, which tells the user nothing. */
const jobSubject = (input: LooseRecord): string =>
  input.command ? jobName(input) : textOf(input.jobId).replace(/^job_[\da-f-]{36}$/, "");

/** Behind Arabic words, an address or a name that begins with a number would be torn apart. */
const withSubject = (words: string, subject: string): string => {
  const shown = /\p{Script=Arabic}/u.test(words) ? `\u2068${subject}\u2069` : subject;
  return subject.trim() && cut(`${words} ${shown}`, SUBJECT_MAX);
};

/** The skills for the web get their request as JSON, and a reader wants to know the request. */
const WEB_SCRIPT = /\bweb(?:search|fetch)\.[cm]?js\b/;
/** Such a command, with the paths left out, when it does nothing besides. Some shells read what stands behind a backslash. */
const ONLY_WEB_SCRIPT = /^\s*echo '([^'\\]*)' \| web(search|fetch)\.[cm]?js\s*$/;
const WEB_REQUEST = /"(query|url)"\s*:\s*("(?:[^"\\]|\\.)*")/;

/** What a command looks up on the web by our own scripts. With `isAll`, it does nothing else, and the subject is exact. */
export function webLookUpIn(command: string) {
  if (!WEB_SCRIPT.test(command)) return null;
  const [, request = "", script] = ONLY_WEB_SCRIPT.exec(command.replace(SKILL_SCRIPT_RUN, "$1")) ?? [];
  const { url, query } = fieldsOf(parseJson(request));
  const exact = textOf(script === "fetch" ? url : query);
  if (exact.trim()) return { tool: `web${script}`, subject: exact, isAll: true };
  const [, member, value = ""] = WEB_REQUEST.exec(command) ?? [];
  const subject = textOf(parseJson(value));
  return subject.trim() ? { tool: member === "url" ? "webfetch" : "websearch", subject, isAll: false } : null;
}

function webScriptLabel(command: string): string {
  const { tool, subject = "" } = webLookUpIn(command) ?? {};
  return tool === "webfetch"
    ? withSubject("WebFetch", shortAddress(subject))
    : withSubject("WebSearch", subject);
}

const commandLabel = (command: string, mediaLabels: MediaPreviewLabels): string =>
  mediaGenerationPreview(command, mediaLabels) ||
  withSubject("Bash", command.replace(SKILL_SCRIPT_RUN, "$1"));

function ownPreview({ preview }: LooseRecord): string {
  return typeof preview === "string" && !looksLikeJsonPreview(preview) ? cut(preview, SUBJECT_MAX) : "";
}

function todoSummary(todos: unknown): string {
  if (!Array.isArray(todos) || todos.length === 0) return "";
  const first: unknown = todos[0];
  const label = cut(isPlainRecord(first) ? firstText(first, TODO_KEYS) : textOf(first));
  if (!label) return `Todos (${todos.length})`;
  return todos.length > 1 ? `${label} (+${todos.length - 1})` : label;
}

function statusTick({ taskId, id, status, state }: LooseRecord): string {
  const task = taskId ?? id;
  if (task === undefined || task === null || task === "") return "";
  const word = status ?? state;
  return cut(word ? `#${task} · ${word}` : `#${task}`);
}

const cut = (text: string, max = PREVIEW_MAX): string => shorten(text, max);

const firstText = (input: LooseRecord, keys: readonly string[]): string =>
  keys.map((key) => textOf(input[key])).find((text) => text.trim()) ?? "";
