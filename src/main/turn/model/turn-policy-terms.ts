/** Terms match anywhere in the lower-cased text, also inside a longer word. */
export const COVERAGE_TERMS = [
  "all",
  "complete",
  "exhaustive",
  "full",
  "thorough",
  "全部",
  "全量",
  "完整",
  "彻底",
  "所有",
  "不要漏",
  "别漏",
  "审计",
  "整个项目",
  "全项目",
] as const;

/**
 * "审计" stands both here and in the list above, so that one word meets both lists.
 */
export const COVERAGE_ACTION_TERMS = [
  "analyze",
  "audit",
  "check",
  "find",
  "inspect",
  "review",
  "scan",
  "分析",
  "检查",
  "排查",
  "审计",
  "找出",
  "梳理",
  "扫描",
  "看",
] as const;

/**
 * Short entries reach far: "repo" is also found in "repository" and in "report", and "code" covers
 * "codebase".
 */
export const SOURCE_SCOPE_TERMS = [
  "code",
  "codebase",
  "file",
  "project",
  "repo",
  "repository",
  "source",
  "workspace",
  "bug",
  "issue",
  "occurrence",
  "reference",
  "usage",
  "项目",
  "仓库",
  "代码",
  "源码",
  "文件",
  "目录",
  "模块",
  "链路",
  "逻辑",
  "问题",
  "引用",
  "调用",
  "位置",
] as const;

export const FRESHNESS_TERMS = ["latest", "recent", "最新", "实时", "搜索", "查一下", "联网"] as const;

/**
 * Bare alternatives without a group of their own. Each pattern below wraps them in `(?:…)`;
 * without that, the `|` would split the whole pattern.
 */
const INSPECT = "分析|检查|排查|审计|找出|梳理|扫描|看";
/**
 * Lower case alone: the patterns carry no `i` flag, so "Every file" passes the third one only once
 * it is lower-cased.
 */
const EVERY = "all|every|entire|whole|complete|full|thorough|exhaustive";

/** A wish for completeness close to what is to be complete. */
export const COVERAGE_PATTERNS: readonly RegExp[] = [
  new RegExp(`(?:彻底|全面|完整|全量).{0,16}(?:${INSPECT})`),
  new RegExp(`(?:${INSPECT}).{0,20}(?:整个项目|全项目|所有|全部|全量|完整|不要漏|别漏)`),
  new RegExp(
    `(?:${EVERY}).{0,32}(?:project|repo|repository|codebase|source|file|occurrence|reference|usage|bug|issue)`,
  ),
  new RegExp(`(?:analyze|audit|check|find|inspect|review|scan).{0,32}(?:${EVERY})`),
];
