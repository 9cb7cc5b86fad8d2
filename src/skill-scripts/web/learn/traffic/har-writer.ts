import { closeSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { parseJson } from "../../../../shared/values/index.ts";
import { isSensitiveName } from "../../model/index.ts";
import { digestOf, REDACTED, withoutSecrets, withoutTokens } from "../common/secrets.ts";
import { OWNER_ONLY } from "../common/work-files.ts";
import type { Body, HarEntry } from "./har.ts";

function bodyWithoutSecrets({ text, mimeType }: Body): Body {
  const json = parseJson(text);
  if (json !== undefined) {
    const hide = (name: string, value: unknown) =>
      typeof value !== "string" ? value : isSensitiveName(name) ? REDACTED : withoutTokens(value);
    return { text: JSON.stringify(json, hide), mimeType };
  }
  const isForm = mimeType.includes("x-www-form-urlencoded");
  return { text: isForm ? withoutSecrets(`?${text}`).slice(1) : withoutTokens(text), mimeType };
}

/**
 * Writes each entry when it comes. A run that is killed leaves the file behind, so no secret gets into it. It holds
 * the system's answers, so it is the owner's from the first byte.
 */
export class HarWriter {
  readonly #descriptor: number;
  readonly #hideSession: (text: string) => string;
  #separator = "";
  /** Entries come from events, where nobody could catch it. */
  #failure: unknown;

  constructor(file: string, hideSession: (text: string) => string) {
    this.#hideSession = hideSession;
    mkdirSync(path.dirname(file), { recursive: true });
    rmSync(file, { force: true });
    this.#descriptor = openSync(file, "wx", OWNER_ONLY);
    writeFileSync(
      this.#descriptor,
      '{"log":{"version":"1.2","creator":{"name":"scan_web_system","version":"1"},"entries":[',
    );
  }

  add(recorded: HarEntry): void {
    const { url, method, headers, requestBody, status, responseBody, resourceType, secretParameters } =
      recorded;
    const { atFirst } = recorded;
    // The long names in a script are those of its other files.
    const isScript = resourceType === "script";
    const entry = {
      _resourceType: resourceType,
      _secretParameters: secretParameters.map((one) => ({ ...one, value: digestOf(one.value) })),
      _atFirst: atFirst,
      request: {
        method,
        url: withoutSecrets(url),
        headers: headers.map(({ name, value }) => ({ name, value: digestOf(value) })),
        ...(requestBody.text && { postData: bodyWithoutSecrets(requestBody) }),
      },
      response: { status, content: isScript ? responseBody : bodyWithoutSecrets(responseBody) },
    };
    this.#write(`${this.#separator}\n${this.#hideSession(JSON.stringify(entry))}`);
    this.#separator = ",";
  }

  /** Throws when anything could not be written. */
  close(): void {
    this.#write("\n]}}\n");
    closeSync(this.#descriptor);
    if (this.#failure) throw this.#failure;
  }

  #write(text: string): void {
    try {
      writeFileSync(this.#descriptor, text);
    } catch (error) {
      this.#failure ??= error;
    }
  }
}
