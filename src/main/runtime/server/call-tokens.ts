/*
 * The engine keeps and reports a tool call's arguments with the tokens in them. They are taken out where its events
 * and its history come in, so nothing after that can show, log or store one. Both edit what was just parsed.
 */

import { withoutTokens } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, recordsOf } from "../../../shared/values/index.ts";

function dropFrom(holder: unknown): void {
  const fields = fieldsOf(holder);
  if (fields.input) fields.input = withoutTokens(fields.input);
}

export function dropTokensOfFrame(frame: unknown): unknown {
  const properties = fieldsOf(fieldsOf(fieldsOf(frame).payload).properties);
  dropFrom(properties);
  dropFrom(fieldsOf(properties.part).state);
  return frame;
}

export function dropTokensOfMessages(messages: unknown): void {
  for (const message of recordsOf(messages))
    for (const part of recordsOf(message.parts)) dropFrom(part.state);
}
