import { hasText, t } from "./locale.ts";

/** What to tell the person about a failed file operation. */
export function fileErrorMessage(code: string, name = ""): string {
  const key = `fileErrors.${code}`;
  const message = hasText(key) ? t(key) : t("fileErrors.GENERIC", { error: code });
  return name ? t("fileErrors.WITH_NAME", { message, name }) : message;
}
