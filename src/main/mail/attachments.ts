import mime from "mime";
import type { AttachmentEntry } from "./types.ts";

const normalized = (name: string) => name.normalize("NFKC").replace(/\s+/g, " ").trim();

/**
 * Names the attachments of one message, which are given in their order: the tools ask for them by name, but some have
 * none and some share one.
 */
export function createAttachmentNames(): (given: string, contentType: string) => string {
  const taken = new Set<string>();
  return (given, contentType) => {
    const extension = mime.getExtension(contentType);
    const name = given.trim() || `attachment${extension ? `.${extension}` : ""}`;
    const [, stem = name, ending = ""] = /^(.+?)(\.[^.]*)?$/s.exec(name) ?? [];
    let free = name;
    for (let number = 2; taken.has(normalized(free)); number += 1) free = `${stem}-${number}${ending}`;
    taken.add(normalized(free));
    return free;
  };
}

/** A model writes letters and spaces of a name in their usual form, whatever the sender's system did. */
export const isSameName = (one: string, other: string): boolean => normalized(one) === normalized(other);

export function attachmentMissing(wanted: string, attachments: readonly AttachmentEntry[]): Error {
  const names = attachments.map(({ filename }) => filename).join(", ");
  if (!names) return new Error("the message has no attachment");
  return new Error(`the message has no attachment "${wanted}". It has: ${names}`);
}
