/*
 * Looks for application bundles with former product names on macOS and offers to move them to the
 * Trash. `maybeHealLegacyInstallsMac` is the entry: it checks platform and switch, collects
 * findings, and compares their signature with the one in the state file. Only a set that differs
 * from the stored one reaches `offerTrash`, which asks, moves, stores the outcome and reports it.
 * Errors of a single folder, bundle or state write are absorbed where they occur; the rest end in
 * the entry's catch.
 */
import { readdirSync } from "node:fs";
import path from "node:path";
import type { MessageDialogOptions, ShellDialogs, ShellSystem } from "../../shell/index.ts";
import { errorMessage, getLogger, isPlainRecord, readJsonFile, writeJsonFileAtomic } from "../base/index.ts";
import { userDataPath, userHome } from "../config/index.ts";

/** Application bundles under names that the product has carried before. */
export const LEGACY_MAC_BUNDLE_NAMES: readonly string[] = [
  "Tovix Desktop.app",
  "青岚工作台.app",
  "tovix-desktop.app",
  "青岚.app",
];

export interface LegacyMacInstall {
  kind: "bundle";
  displayName: string;
  bundlePath: string;
}

/**
 * `checked: false` with an `error` also covers a failure after the search, such as a dialog that
 * rejects. `failed` counts the bundles that stayed where they were.
 */
export type LegacyMacResult =
  | { checked: false; reason: "not-macos" | "disabled" }
  | { checked: false; error: string }
  | { checked: true; found: 0 }
  | { checked: true; found: number; skipped: "handled" }
  | { checked: true; found: number; action: "dismissed" }
  | { checked: true; found: number; action: "healed"; failed: number };

export interface LegacyMacContext {
  dialogs: Pick<ShellDialogs, "message">;
  system: Pick<ShellSystem, "trash">;
  getLocale(): string;
}

interface Texts {
  trash: string;
  later: string;
  found: string;
  explanation: string;
  done: string;
  allMoved: string;
  someMoved(moved: number, failed: number): string;
}

const ENGLISH: Texts = {
  trash: "Move to Trash (recommended)",
  later: "Not now",
  found: "Legacy apps from before the product rename were detected",
  explanation:
    "Legacy apps cannot reach the current service: started by accident, one looks ready but never works. Moving them to the Trash does not touch your data or this installation, and you can restore them from the Trash anytime.",
  done: "OK",
  allMoved: "All legacy apps were moved to the Trash",
  someMoved: (moved, failed) => `Removed ${moved}; ${failed} need manual removal`,
};

const CHINESE: Texts = {
  trash: "移到废纸篓（推荐）",
  later: "暂不处理",
  found: "检测到本机安装了旧版本（产品改名前的应用）",
  explanation:
    "旧版本无法连接当前服务，误启动后看似就绪却始终无法使用。建议移到废纸篓（不影响你的数据和当前版本，可随时从废纸篓恢复）。",
  done: "好的",
  allMoved: "旧版本已全部移到废纸篓",
  someMoved: (moved, failed) => `已移除 ${moved} 个，${failed} 个需要手动删除`,
};

export function detectLegacyMacInstalls(options: {
  /** May throw for a folder that is not there. */
  listDir(folder: string): readonly string[] | undefined;
  currentBundlePath?: string;
  applicationsDirs: readonly string[];
}): LegacyMacInstall[] {
  // Trailing slashes go, so that `/Applications/X.app/` equals the joined path below. An empty
  // result excludes nothing.
  const current = (options.currentBundlePath ?? "").replace(/\/+$/, "");
  // Keyed by path, so a folder that is given twice yields each bundle once, in the order of
  // discovery.
  const findings = new Map<string, LegacyMacInstall>();
  for (const folder of options.applicationsDirs) {
    for (const name of listed(options.listDir, folder)) {
      // The match is exact, including case.
      if (!LEGACY_MAC_BUNDLE_NAMES.includes(name)) continue;
      const bundlePath = path.posix.join(folder, name);
      // The slash in the prefix test limits it to paths inside the bundle; `/A/X.app-old` is not
      // taken for part of `/A/X.app`.
      if (current === bundlePath || current.startsWith(`${bundlePath}/`)) continue;
      findings.set(bundlePath, { kind: "bundle", displayName: name.slice(0, -".app".length), bundlePath });
    }
  }
  return [...findings.values()];
}

/** The same findings are asked about once; another set of them asks again. */
export function legacyMacSignature(findings: readonly LegacyMacInstall[]): string {
  // Lower case and sorting make the signature independent of spelling and listing order. `map` has
  // already made a new array, so `sort` leaves the caller's findings alone.
  return findings
    .map((finding) => finding.bundlePath.toLowerCase())
    .sort()
    .join("|");
}

/** Offers to move applications of former names to the Trash: they look ready and never work. Never rejects. */
export async function maybeHealLegacyInstallsMac(context: LegacyMacContext): Promise<LegacyMacResult> {
  if (process.platform !== "darwin") return { checked: false, reason: "not-macos" };
  // Only the exact value `0` turns this off; unset or empty lets it go on.
  if (process.env.TOVIX_LEGACY_INSTALL_HEAL === "0") return { checked: false, reason: "disabled" };
  try {
    const findings = detectLegacyMacInstalls({
      // Throws when the folder doesn't exist, as a user's own `Applications` may not; `listed`
      // turns that into an empty list.
      listDir: (folder) => readdirSync(folder),
      currentBundlePath: runningBundlePath(process.execPath),
      applicationsDirs: ["/Applications", path.join(userHome(), "Applications")],
    });
    if (findings.length === 0) return { checked: true, found: 0 };
    // With nothing stored the left side is undefined, which never equals a string, so the user is
    // asked.
    if (handledSignature() === legacyMacSignature(findings)) {
      return { checked: true, found: findings.length, skipped: "handled" };
    }
    // The `await` matters: without it a rejection from the dialog would pass by this catch and
    // reach the caller.
    return await offerTrash(context, findings);
  } catch (error) {
    getLogger("legacy-installs").warn("mac legacy install heal failed open:", errorMessage(error));
    return { checked: false, error: errorMessage(error) };
  }
}

async function offerTrash(context: LegacyMacContext, findings: LegacyMacInstall[]): Promise<LegacyMacResult> {
  const texts = textsFor(context);
  const lines = findings.map((finding) => `• ${finding.displayName}（${finding.bundlePath}）`);
  const answer = await context.dialogs.message({
    kind: "warning",
    title: texts.found,
    detail: [...lines, "", texts.explanation].join("\n"),
    buttons: [texts.trash, texts.later],
    defaultButton: 0,
    cancelButton: 1,
  });
  const found = findings.length;
  const signature = legacyMacSignature(findings);
  // Any answer but the first button counts as a refusal, and is stored so that the same set isn't
  // offered again.
  if (answer !== 0) {
    remember({ handledSignature: signature, dismissedAt: new Date().toISOString() });
    return { checked: true, found, action: "dismissed" };
  }

  const outcomes: { finding: LegacyMacInstall; error: string | null }[] = [];
  // One bundle after another. `moveToTrash` returns the error text instead of throwing, so a
  // failure doesn't keep the rest from being tried.
  for (const finding of findings) outcomes.push({ finding, error: await moveToTrash(context, finding) });
  const results = outcomes.map(({ finding, error }) => ({ name: finding.displayName, ok: error === null }));
  // Stored before the report is shown, so a failing report can't bring the question back. The
  // signature covers the whole set: if one of two bundles moved, the remaining one has a new
  // signature and is offered next time; if neither moved, the set counts as handled.
  remember({ handledSignature: signature, healedAt: new Date().toISOString(), results });

  const failures = outcomes.filter((outcome) => outcome.error !== null);
  await context.dialogs.message(
    failures.length === 0
      ? { kind: "info", title: texts.allMoved, buttons: [texts.done] }
      : failureDialog(texts, found, failures),
  );
  return { checked: true, found, action: "healed", failed: failures.length };
}

function failureDialog(
  texts: Texts,
  found: number,
  failures: { finding: LegacyMacInstall; error: string | null }[],
): MessageDialogOptions {
  // With two found and one failure the title says 1 removed and 1 left, and the detail gives that
  // one's path and error.
  return {
    kind: "warning",
    title: texts.someMoved(found - failures.length, failures.length),
    detail: failures.map(({ finding, error }) => `• ${finding.bundlePath}: ${error}`).join("\n"),
    buttons: [texts.done],
  };
}

async function moveToTrash(context: LegacyMacContext, finding: LegacyMacInstall): Promise<string | null> {
  try {
    await context.system.trash(finding.bundlePath);
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}

/**
 * Locales that start with `zh` get Chinese and all others English, `ar` included. A locale that
 * can't be read must not prevent the offer.
 */
function textsFor(context: LegacyMacContext): Texts {
  try {
    return context.getLocale().startsWith("zh") ? CHINESE : ENGLISH;
  } catch {
    return ENGLISH;
  }
}

function runningBundlePath(executable: string): string {
  // The lazy match stops at the first `.app` that ends a path segment:
  // `/Applications/X.app/Contents/MacOS/x` gives `/Applications/X.app`, and a helper application
  // nested inside gives the outer bundle too. Without a match the result is empty.
  return /^.*?\.app(?=\/|$)/.exec(executable.replaceAll("\\", "/"))?.[0] ?? "";
}

const stateFile = () => userDataPath("legacy-installs-state.json");

function handledSignature(): unknown {
  // A state file that can't be read or holds no record counts as no answer yet.
  const file = readJsonFile(stateFile());
  return file.state === "ok" && isPlainRecord(file.value) ? file.value.handledSignature : undefined;
}

/** Without the file the user is only asked once more. */
function remember(state: Record<string, unknown>): void {
  try {
    writeJsonFileAtomic(stateFile(), state);
  } catch (error) {
    getLogger("legacy-installs").warn("the answer was not stored: %s", errorMessage(error));
  }
}

function listed(
  listDir: (folder: string) => readonly string[] | undefined,
  folder: string,
): readonly string[] {
  try {
    return listDir(folder) ?? [];
  } catch {
    return [];
  }
}
