/*
 * Asks the user whether to go on in a folder that brings its own assistant settings or plug-ins.
 * The dialog names the folder and the files concerned, and the answer is a plain yes or no for the
 * caller to act on.
 */
import path from "node:path";
import type { ShellDialogs } from "../../shell/index.ts";
import { getLocale } from "../preferences/index.ts";
import type { WorkspaceReview } from "../runtime/index.ts";

const TEXTS = {
  en: {
    title: "This folder contains its own settings or plug-ins for the assistant",
    detail:
      "They run on this computer with your rights, and can change what the assistant may do. Continue only if you trust whoever made them.",
    yes: "Trust and continue",
    no: "Don't start here",
  },
  "zh-CN": {
    title: "此文件夹自带针对助手的设置或插件",
    detail: "它们会以你的权限在这台电脑上运行，并可能改变助手的权限。请仅在信任其来源时继续。",
    yes: "信任并继续",
    no: "不在此启动",
  },
  ar: {
    title: "يحتوي هذا المجلد على إعدادات أو إضافات خاصة به للمساعد",
    detail:
      "تعمل على هذا الحاسوب بصلاحياتك ويمكنها تغيير ما يُسمح للمساعد به. تابع فقط إذا كنت تثق بمن أعدّها.",
    yes: "الوثوق والمتابعة",
    no: "لا تبدأ هنا",
  },
};

/** True only when the user said so: whoever closes the dialog has refused. */
export async function askAboutWorkspace(
  dialogs: Pick<ShellDialogs, "message">,
  { workspace, files }: WorkspaceReview,
): Promise<boolean> {
  const texts = TEXTS[getLocale()];
  // Paths are shortened to start at the folder, which is shown in full above them:
  // /work/a/conf/x.json in /work/a becomes conf/x.json.
  const names = files.map((file) => `• ${path.relative(workspace, file)}`);
  // Button 1, the refusal, is both default and cancel, so going on takes a deliberate click. The
  // empty string in the detail sets the explanation apart from the file names.
  const answer = await dialogs.message({
    kind: "warning",
    title: texts.title,
    detail: [workspace, ...names, "", texts.detail].join("\n"),
    buttons: [texts.yes, texts.no],
    defaultButton: 1,
    cancelButton: 1,
  });
  return answer === 0;
}
