/* What a command does beside publishing. The publishing needs the network, and so nothing holds the rest of the command either. */

import { isReader } from "../../../tools/index.ts";
import { mayRunAnything } from "./committed-work.ts";
import { actionOf, needsNetwork } from "./network-needs.ts";
import { hasOption, readArguments } from "./options.ts";
import type { CommandReading, ProgramCall } from "./read-command.ts";
import { isPublishing } from "./risks.ts";
import { callStartedBy, INTERPRETERS, onlyLooksUp, programName, SHELLS } from "./starters.ts";
import { isKnownWriter } from "./written-files.ts";

/** What package managers do on the way to publishing. Scripts that the project has for that belong to it, as git's hooks do. */
const PREPARES = ["version", "pack", "whoami", "config", "ls"];

/**
 * The first call of a command that publishes which belongs into a command of its own: it would be held there, and may do anything
 * here. Null where all others only read, name what they change, belong to the publishing or need the network too.
 */
export function findBesidePublishing(command: CommandReading): string | null {
  const { calls } = command;
  if (!calls.some(isPublishing)) return null;
  const found = calls.find((call) => !call.isStarted && !isFreeAnyway(call, command));
  // Names that only the running command knows.
  return found ? [found.name, ...found.words].join(" ").replace(/%?\0/g, "*") : null;
}

function isFreeAnyway(call: ProgramCall, command: CommandReading): boolean {
  const { program, words } = call;
  // What `eval` or a shell is given is read as calls of its own.
  if (isPublishing(call) || onlyLooksUp(program, words) || program === "eval") return true;
  if (program === "git") return !mayRunAnything(words);
  if (needsNetwork({ ...command, calls: [call] })) return true;
  if (SHELLS.has(program)) return hasOption(readArguments(words), "-c");
  const [name, ...rest] = callStartedBy(program, words);
  if (name) return isFreeAnyway({ ...call, program: programName(name), name, words: rest }, command);
  if (INTERPRETERS.has(program)) return false;
  return isReader(program) || isKnownWriter(program) || PREPARES.includes(actionOf(call));
}
