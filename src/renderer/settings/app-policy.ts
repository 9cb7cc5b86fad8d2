import { client, createLatest } from "../base/index.ts";

type Features = Readonly<Record<string, boolean>>;

/** Which features the service, or else the edition, switches off. */
export interface AppPolicy {
  accountFeatureEnabled(): boolean;
  /** A feature that the policy does not mention is on. */
  isOn(feature: string): boolean;
  /** Never fails. Of reads that overlap, the one begun last holds. */
  refreshAppPolicy(): Promise<void>;
}

export function createAppPolicy(): AppPolicy {
  const reads = createLatest();
  // Until the first answer no sign-in is offered: there may be no service to sign in to.
  let features: Features = { account: false };
  const isOn = (feature: string) => features[feature] !== false;
  return {
    isOn,
    accountFeatureEnabled: () => isOn("account") && isOn("accountLogin"),
    async refreshAppPolicy() {
      const isCurrent = reads.begin();
      const read = await readFeatures();
      if (isCurrent()) features = read;
    },
  };
}

async function readFeatures(): Promise<Features> {
  try {
    const policy = await client.getAppPolicy();
    const answer = policy.ok ? policy : await client.getAppEdition();
    return (answer.ok && answer.features) || {};
  } catch (error) {
    console.warn("[settings] the policy could not be read:", error);
    return {};
  }
}
