import { closeSync, mkdirSync, openSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { OWNER_ONLY } from "../common/work-files.ts";
import type { HarEntry } from "./har.ts";

/** Writes each entry when it comes. The file holds sign-in headers and answers, so it is the owner's from the first byte. */
export class HarWriter {
  readonly #descriptor: number;
  #separator = "";

  constructor(file: string) {
    mkdirSync(path.dirname(file), { recursive: true });
    rmSync(file, { force: true });
    this.#descriptor = openSync(file, "wx", OWNER_ONLY);
    writeFileSync(
      this.#descriptor,
      '{"log":{"version":"1.2","creator":{"name":"scan_web_system","version":"1"},"entries":[',
    );
  }

  add({ url, method, headers, requestBody, status, responseBody, resourceType }: HarEntry): void {
    const entry = {
      _resourceType: resourceType,
      request: { method, url, headers, ...(requestBody.text && { postData: requestBody }) },
      response: { status, content: responseBody },
    };
    writeFileSync(this.#descriptor, `${this.#separator}\n${JSON.stringify(entry)}`);
    this.#separator = ",";
  }

  close(): void {
    writeFileSync(this.#descriptor, "\n]}}\n");
    closeSync(this.#descriptor);
  }
}
