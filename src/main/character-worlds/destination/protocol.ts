import { fieldsOf } from "../../../shared/values/index.ts";

export const BROKER_PROTOCOL_NAME = "tovix.character-destination-broker";
export const BROKER_PROTOCOL_VERSION = 1;
export const AUTH_VARIABLE = "TOVIX_DESTINATION_BROKER_AUTH";
export const MAX_FILE_NAME_BYTES = 255;

export interface ProtocolDescriptor {
  readonly name: string;
  readonly version: number;
  readonly capabilities: readonly string[];
}

const descriptor = (name: string, capabilities: string[]): ProtocolDescriptor =>
  Object.freeze({ name, version: BROKER_PROTOCOL_VERSION, capabilities: Object.freeze(capabilities) });

export const DESTINATION_BROKER_PROTOCOL = descriptor(BROKER_PROTOCOL_NAME, [
  "abortable_reserve",
  "bound_parent_identity",
  "bounded_deadline",
  "commit_outcome_reconcile",
  "compensated_reserve_abort",
  "create_only_reserve",
  "direct_reservation_inode",
  "opaque_reservation",
  "partial_visibility",
  "reservation_identity_release",
  "strict_basename",
  "transaction_commit",
]);

export const DESTINATION_RESERVATION_PROTOCOL = descriptor(`${BROKER_PROTOCOL_NAME}.reservation`, [
  "handle_scoped_write",
  "identity_scoped_release",
  "partial_visibility",
  "reconcile_commit_outcome",
  "separate_commit_point",
]);

export type HelperRequestType = "reserve" | "write" | "commit" | "release" | "cancelRequest" | "close";

export interface CallOptions {
  readonly signal?: AbortSignal | undefined;
  /** Milliseconds since the epoch. It can shorten a call, never lengthen it. */
  readonly deadline?: number | undefined;
}

export interface ReserveOptions extends CallOptions {
  readonly overwrite?: boolean;
}

/** As the helper process answered it; the writer checks each field that it passes on. */
export type CommitResult = Readonly<Record<string, unknown>>;

export type Reconciliation =
  | { status: "committed"; result: CommitResult }
  | { status: "retryable_safe"; errorCode: string | null }
  | { status: "in_progress" }
  | { status: "outcome_unknown"; errorCode: "EXPORT_COMMIT_OUTCOME_UNKNOWN" };

/** A new file that exists under its final name. It is a handle, and never tells a path. */
export interface DestinationReservation {
  readonly protocol: ProtocolDescriptor;
  readonly fileName?: string;
  write(bytes: Uint8Array, options?: CallOptions): Promise<unknown>;
  /** Fails with EXPORT_COMMIT_OUTCOME_UNKNOWN when it cannot tell whether the file was published. */
  commit(options?: CallOptions): Promise<CommitResult>;
  /** Waits for the late answer of a commit. */
  reconcile(): Promise<Reconciliation>;
  /** Removes the file unless it was committed. False when there was nothing left to release. */
  release(options?: CallOptions): Promise<boolean>;
}

export interface DestinationBroker<Request> {
  readonly protocol: ProtocolDescriptor;
  reserve(request: Request, options?: ReserveOptions): Promise<DestinationReservation>;
  close?(options?: CallOptions): Promise<void>;
}

export function assertDestinationBrokerProtocol(broker: object): void {
  if (!speaks(broker, DESTINATION_BROKER_PROTOCOL, ["reserve"]))
    throw new TypeError("CharacterDestinationWriter requires destination broker protocol v1");
}

export function isValidReservation(reservation: object): boolean {
  const operations = ["write", "commit", "reconcile", "release"];
  return (
    speaks(reservation, DESTINATION_RESERVATION_PROTOCOL, operations) &&
    !Object.hasOwn(reservation, "targetPath")
  );
}

function speaks(peer: object, wanted: ProtocolDescriptor, operations: string[]): boolean {
  const members = fieldsOf(peer);
  const { name, version, capabilities } = fieldsOf(members.protocol);
  return (
    operations.every((operation) => typeof members[operation] === "function") &&
    name === wanted.name &&
    version === wanted.version &&
    Array.isArray(capabilities) &&
    capabilities.length <= 32 &&
    wanted.capabilities.every((capability) => capabilities.includes(capability))
  );
}

const WINDOWS_RESERVED_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9])(\.|$)/i;

/** A bare name that is not hidden and means the same on every system. */
export function validFileName(name: unknown): name is string {
  return isBareName(name) && !/^\.|:|[ .]$/.test(name) && !WINDOWS_RESERVED_NAME.test(name);
}

export function isBareName(name: unknown): name is string {
  if (typeof name !== "string" || name === "" || Buffer.byteLength(name) > MAX_FILE_NAME_BYTES) return false;
  return ![...name].some((character) => character < " " || "\x7f/\\".includes(character));
}
