/*
 * Turns the milestones of a scan into progress records that carry the event's fields and a
 * readable line made from them. One interface ties each event name to its fields, and both the
 * emitter and the table of wordings are typed by it, so a new event does not compile until it has
 * a wording. `scanProgress` binds the emitter to a terminal.
 */
import { compareCodeUnits } from "../../../../shared/values/index.ts";
import type { Terminal } from "../../../base/index.ts";
import { reportProgress } from "../common/progress.ts";

/** The fields of each event. */
interface ScanEvents {
  browser_launch: {
    headful: boolean;
    maxPages: number;
    interactiveReadonly: boolean;
    routeHints: number;
    seedUrls: number;
  };
  queue_seeded: { seedUrls: number; routeHints: number; frontendSource: boolean };
  page_start: { url: string; pageIndex: number; seen: number; queued: number; maxPages: number };
  page_done: {
    url: string;
    pages: number;
    queued: number;
    maxPages: number;
    buttons: number;
    forms: number;
    networkContracts: number;
    /**
     * When present and not empty, it takes the place of the button, form and API counts in the
     * readable line.
     */
    warning?: string;
    source?: string;
  };
  interactive_candidates: { url: string; candidates: number; remaining: number };
  interactive_page: { fromUrl: string; label: string; pagesDiscovered: number };
  auth_wall_detected: { url: string; code: string };
  scan_stopped: { code: string; pages: number };
  scan_done: { pages: number; warnings: number; actions: number; apiContracts: number };
  checkpoint_saved: { path: string; pages: number; warnings: number };
  checkpoint_failed: { path: string; detail: string };
}

/**
 * The generic name binds the two arguments, so an event cannot be emitted with the fields of
 * another.
 */
export type EmitProgress = <Name extends keyof ScanEvents>(event: Name, fields: ScanEvents[Name]) => void;

/**
 * Drops scheme and host but keeps query and fragment; a bare host becomes `/`. A path of 120
 * characters is shown as three dots and its last 93, which makes 96, the longest that is left
 * whole.
 */
function compactUrl(url: string): string {
  const path = url.replace(/^https?:\/\/[^/?#]*/i, "") || "/";
  return path.length > 96 ? `...${path.slice(-93)}` : path;
}

const DETAILS: { readonly [Name in keyof ScanEvents]: (fields: ScanEvents[Name]) => string } = {
  browser_launch: ({ maxPages, seedUrls, routeHints }) =>
    `网页扫描启动：最多 ${maxPages} 页 · 种子 ${seedUrls} · JS 路由 ${routeHints}`,
  queue_seeded: ({ seedUrls, routeHints }) => `网页扫描队列：种子 ${seedUrls} · JS 路由 ${routeHints}`,
  page_start: ({ pageIndex, maxPages, queued, url }) =>
    `网页扫描：第 ${pageIndex}/${maxPages} 页 · 队列 ${queued} · ${compactUrl(url)}`,
  page_done: ({ pages, maxPages, queued, warning, buttons, forms, networkContracts }) =>
    `网页扫描完成：${pages}/${maxPages} 页 · 队列 ${queued} · ${warning || `按钮 ${buttons} · 表单 ${forms} · API ${networkContracts}`}`,
  interactive_candidates: ({ candidates, url }) =>
    `网页扫描交互：发现 ${candidates} 个只读候选 · ${compactUrl(url)}`,
  interactive_page: ({ label, pagesDiscovered }) =>
    `网页扫描交互：打开 ${label || "只读页面"} · 本次新增 ${pagesDiscovered} 页`,
  auth_wall_detected: ({ url }) => `网页扫描停止：会话失效或进入登录页 · ${compactUrl(url)}`,
  scan_stopped: ({ code, pages }) => `网页扫描停止：${code} · 已扫 ${pages} 页`,
  scan_done: ({ pages, warnings, actions, apiContracts }) =>
    `网页扫描完成：${pages} 页 · 警告 ${warnings} · 动作 ${actions} · API ${apiContracts}`,
  checkpoint_saved: ({ pages }) => `网页扫描检查点已保存：${pages} 页`,
  // Already a readable text, so it passes through, and the record's `detail` stays as it was
  // emitted.
  checkpoint_failed: ({ detail }) => detail,
};

export function scanProgress(terminal: Pick<Terminal, "report">): EmitProgress {
  return (event, fields) => {
    // `detail` comes after the spread fields, so the worded line is the one that counts.
    const members = Object.entries({ label: "网页扫描", event, ...fields, detail: DETAILS[event](fields) });
    // Sorting by name gives the record a fixed member order, whatever order the emitting code
    // wrote its fields in.
    reportProgress(
      terminal,
      Object.fromEntries(members.sort(([left], [right]) => compareCodeUnits(left, right))),
    );
  };
}
