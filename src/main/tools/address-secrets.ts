import { redactSecrets } from "../base/index.ts";

const SECRET_PARAMETER =
  /([?&][^=&#\s"']*(?:key|token|sig|secret|passw|auth|credential|code|policy|session)[^=&#\s"']*=)[^&#\s"']+/gi;

/** Download addresses carry logins and signatures. What is shown and stored of them tells only where they lead. */
export function hideAddressSecrets(text: string): string {
  if (!text.includes("://")) return text;
  return redactSecrets(text.replace(/(:\/\/)[^\s/?#@"']*@/g, "$1").replace(SECRET_PARAMETER, "$1[redacted]"));
}
