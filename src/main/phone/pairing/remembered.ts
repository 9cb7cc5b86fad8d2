import { errorMessage, getLogger, recordDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

/** A hint only: the service says which grants hold. */
export interface RememberedGrant {
  /** The grant that was connected last. Empty when a phone may have come by a direct code; null without a phone. */
  read(): string | null;
  write(grantId: string | null): void;
}

const file = recordDocument(() => userDataPath("mobile-pairing.json"));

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
