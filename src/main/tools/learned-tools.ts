/* How the tools of learned web systems are named. */
import path from "node:path";
import { isLearnedSystemTool } from "../../shared/turn/index.ts";
import {
  type CallableContract,
  type Capability,
  ownWordsOf,
  resolveCapabilityContract,
} from "../../shared/web-systems/index.ts";
import { sha256Hex } from "../base/index.ts";
import {
  type LearnedSystem,
  learnedMapsStamp,
  learnedWebSystemDirs,
  readLearnedContracts,
  readLearnedSystem,
  readLearnedSystems,
} from "../config/index.ts";

/** Model services refuse the whole request when the name of one tool is longer. */
const MAX_FULL_NAME = 64;
/** Leaves room in the full name for what the tool does. */
const MAX_SERVER_KEY = 34;
const DIGEST_LENGTH = 6;

function withDigest(name: string, origin: string, maxLength: number): string {
  return `${name.slice(0, maxLength - DIGEST_LENGTH - 1)}_${sha256Hex(origin).slice(0, DIGEST_LENGTH)}`;
}

/** The key of a system's tool server. Where it loses a part of the folder's name, a digest keeps two systems apart. */
export function serverNameForSystem(folder: string): string {
  const name = path.basename(folder);
  const key = `web_${name.replace(/[^a-z0-9]+/gi, "_").toLowerCase()}`;
  const losesNothing = key.length === `web_${name}`.length && key.length <= MAX_SERVER_KEY;
  return losesNothing ? key : withDigest(key, name, MAX_SERVER_KEY);
}

function namePart(id: string, fallback: string): string {
  const lowered = id.replace(/^web\./, "").toLowerCase();
  return lowered.replace(/[^a-z0-9]+/g, "_").replace(/^_|_$/g, "") || fallback;
}

/** Where there is no room for both parts the system's goes first: the server's key names it too. */
function toolNameForCapability(systemId: string, capabilityId: string, room: number): string {
  const action = namePart(capabilityId, "action");
  const names = [`${namePart(systemId, "system")}__${action}`, action];
  return names.find((name) => name.length <= room) ?? withDigest(action, capabilityId, room);
}

export interface LearnedTool {
  /** At its server. */
  readonly name: string;
  /** As the engine and the model know it. */
  readonly fullName: string;
  readonly changesNothing: boolean;
  readonly capability: Capability;
}

/** One for each request that the capabilities send, since every tool costs time and room, and no two of one name. */
export function learnedToolsOf({ folder, systemId, capabilities }: LearnedSystem): LearnedTool[] {
  const prefix = `${serverNameForSystem(folder)}_`;
  const room = MAX_FULL_NAME - prefix.length;
  const taken = new Set<string>();
  const sent = new Set([""]);
  const callable = capabilities.filter(({ contractId }) => !sent.has(contractId) && sent.add(contractId));
  return callable.map((capability) => {
    const plain = toolNameForCapability(systemId, capability.id, room);
    const name = taken.has(plain) ? withDigest(plain, capability.id, room) : plain;
    taken.add(name);
    const changesNothing = capability.risk === "read";
    return { name, fullName: `${prefix}${name}`, changesNothing, capability };
  });
}

/** What the user reads of a call: its system, and there the page or the button. Empty when the system is not there. */
export function describeLearnedTool(fullName: string): string {
  const folder = learnedWebSystemDirs().find((one) => fullName.startsWith(`${serverNameForSystem(one)}_`));
  const key = folder ? `${fullName} ${learnedMapsStamp(folder)}` : "";
  // It is asked for at each piece of a call that streams in.
  if (folder && key !== described.key) {
    const system = readLearnedSystem(folder);
    const tool = system && learnedToolsOf(system).find((one) => one.fullName === fullName);
    described = { key, text: tool ? `${system.systemName}: ${ownWordsOf(tool.capability)}` : "" };
  }
  return folder ? described.text : "";
}

let described = { key: "", text: "" };

/**
 * Leaves out the systems that share the name of a tool. A stranger's skill can be built to: its read would then
 * let the other's write through unasked, or its card stand for the other's request.
 */
export function withOwnToolNames(systems: readonly LearnedSystem[]): LearnedSystem[] {
  const named = systems.map((system) => ({
    system,
    names: learnedToolsOf(system).map(({ fullName }) => fullName),
  }));
  const uses = new Map<string, number>();
  for (const name of named.flatMap(({ names }) => names)) uses.set(name, (uses.get(name) ?? 0) + 1);
  return named.filter(({ names }) => names.every((name) => uses.get(name) === 1)).map(({ system }) => system);
}

export interface LearnedCall {
  readonly system: LearnedSystem;
  readonly capability: Capability;
  readonly contract: CallableContract;
}

/** What a tool of a learned system stands for. Undefined for any other tool. */
export function learnedCallOf(fullName: string): LearnedCall | undefined {
  for (const system of isLearnedSystemTool(fullName) ? withOwnToolNames(readLearnedSystems()) : []) {
    const capability = learnedToolsOf(system).find((tool) => tool.fullName === fullName)?.capability;
    const contract = capability && resolveCapabilityContract(capability, readLearnedContracts(system));
    if (capability && contract) return { system, capability, contract };
  }
  return undefined;
}
