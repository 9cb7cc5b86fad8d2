import type { PairingChallenge } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { secureBaseUrl } from "../../service/index.ts";

const RELAY_PATH = "/api/mobile/relay";

/** Empty for an address that would carry the account's token in the clear. */
export function relayUrlOf(address: string): string {
  const base = secureBaseUrl(address.trim().replace(/^ws/i, "http")).replace(/^http/i, "ws");
  return !base || base.endsWith(RELAY_PATH) ? base : `${base}${RELAY_PATH}`;
}

/** The token stands in the fragment of the link, which a browser sends to nobody. */
export async function buildQrPayload(
  url: string,
  token: string,
  desktopDeviceId: string,
): Promise<PairingChallenge["qr"]> {
  const scanUrl = `${url}/m/pair#u=${encodeURIComponent(url)}&t=${encodeURIComponent(token)}`;
  return { v: 1, url, token, desktopDeviceId, scanUrl, image: await makeQrImage(scanUrl) };
}

async function makeQrImage(text: string): Promise<string> {
  try {
    const { default: qrCode } = await import("qrcode");
    return await qrCode.toDataURL(text, { errorCorrectionLevel: "M", margin: 1, width: 240 });
  } catch (error) {
    getLogger("mobile-pairing").warn("qr image render failed, text code only: %s", errorMessage(error));
    return "";
  }
}
