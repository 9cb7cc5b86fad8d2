import { networkInterfaces } from "node:os";
import { parseUrl } from "../../../shared/addresses/index.ts";
import { MORE_REACH } from "../../../shared/engine-plugins/index.ts";
import { addressOf, type HealthCheck, isAnswered } from "./health.ts";

const PROBE_MS = 500;
const LISTENS = "have the server listen on all addresses, as on 0.0.0.0.";
const ONLY_HERE =
  "Only this computer reaches a server of this job: no address of it works on the user's phone or on another device. " +
  "If they want it there, stop the job and start it again: ";
const HELD = `${ONLY_HERE}write \`${MORE_REACH} \` before its command line, for which they are asked to agree, and ${LISTENS}`;
const OPEN =
  "Other devices in the same network reach the server at these addresses, unless a firewall keeps them out. A network of " +
  "virtual machines or containers is on this computer alone.";

interface OwnAddress {
  readonly network: string;
  readonly host: string;
}

function addressesOfMachine(): OwnAddress[] {
  return Object.entries(networkInterfaces()).flatMap(([network, addresses = []]) =>
    addresses.flatMap(({ internal, family, address }) =>
      internal || family !== "IPv4" ? [] : { network, host: address },
    ),
  );
}

/**
 * For a user who wants to see a job's server on another device: where that reaches it, or how it could. What holds the job decides, and then
 * the server's own answer, since that depends on how it listens. Null where nobody knows.
 */
export async function findOtherDevices(
  check: HealthCheck | null,
  { isHeld, isHealthy }: { readonly isHeld: boolean; readonly isHealthy: boolean },
  own = addressesOfMachine(),
) {
  if (check && isHeld) return { addresses: [], note: HELD };
  const url = parseUrl(addressOf(check));
  if (!url || !isHealthy || own.length === 0) return null;
  const port = Number(url.port) || (url.protocol === "https:" ? 443 : 80);
  const probes = own.map(async ({ network, host }) => {
    const answers = await isAnswered({ type: "tcp", host, port, timeoutMs: PROBE_MS });
    return answers ? [{ network, address: `${host}:${port}` }] : [];
  });
  const addresses = (await Promise.all(probes)).flat();
  return { addresses, note: addresses.length > 0 ? OPEN : ONLY_HERE + LISTENS };
}
