import { hasText, t } from "./locale.ts";

/** What to tell the person about a failed skill operation. */
export function skillErrorMessage(code: string, detail = ""): string {
  const key = `errors.${code}`;
  if ((code === "BUNDLED_MISSING" || code === "NETWORK") && detail) return detail;
  if (code === "INVALID_MANIFEST" && detail && hasText(key)) return `${t(key)} ${detail}`;
  return hasText(key) ? t(key) : detail || t("errors.GENERIC");
}

/** What to tell the person about a failed file operation. */
export function fileErrorMessage(code: string, name = ""): string {
  const key = `fileErrors.${code}`;
  const message = hasText(key) ? t(key) : t("fileErrors.GENERIC", { error: code });
  return name ? t("fileErrors.WITH_NAME", { message, name }) : message;
}
