import { onTestFinished } from "vitest";
import { type GatewayOptions, startGateway } from "../bench/gateway.ts";

/** A scripted gateway that ends with the test. */
export async function gatewayFixture(options: GatewayOptions = {}) {
  const gateway = await startGateway(options);
  onTestFinished(gateway.stop);
  return gateway;
}
