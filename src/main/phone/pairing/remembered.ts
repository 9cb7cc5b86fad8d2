import { type LooseRecord, listOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, recordDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

/** A hint only: the service says which grants hold. */
export interface RememberedGrant {
  /** The grant that was connected last. Empty when a phone may have come by a direct code; null without a phone. */
  read(): string | null;
  write(grantId: string | null): void;
}

const file = recordDocument(() => userDataPath("mobile-pairing.json"));
const revocationsFile = recordDocument(() => userDataPath("mobile-revocations.json"), { backup: "same" });

/** Spares the service a question at each start for everybody who never paired a phone. */
export function rememberedGrantOf(userId: string | undefined): RememberedGrant {
  const read = () => {
    const grantId = userId && file.readOr({})[userId];
    return typeof grantId === "string" ? grantId : null;
  };
  return {
    read,
    write(grantId) {
      if (!userId || grantId === read()) return;
      try {
        file.update((grants) => ({ ...grants, [userId]: grantId ?? undefined }));
      } catch (error) {
        getLogger("mobile-pairing").warn("the pairing is not remembered: %s", errorMessage(error));
      }
    },
  };
}

/** The grants that were revoked here without the service confirming it. Null while the file cannot be read. */
export function unconfirmedRevocations(): string[] | null {
  const read = revocationsFile.read();
  if (read.state === "unreadable") return null;
  return read.state === "ok" ? grantIdsOf(read.value) : [];
}

export function noteRevocation(grantId: string, state: "unconfirmed" | "confirmed"): void {
  try {
    revocationsFile.update((stored = {}) => {
      const others = grantIdsOf(stored).filter((id) => id !== grantId);
      return { grantIds: state === "confirmed" ? others : [...others, grantId] };
    });
  } catch (error) {
    getLogger("mobile-pairing").warn("the revocation is not remembered: %s", errorMessage(error));
  }
}

const grantIdsOf = ({ grantIds }: LooseRecord) => listOf(grantIds).map((id) => textOf(id));
