/*
 * Times the opening of the settings in two fresh applications, one without a service and one whose
 * service stays silent. The silent replies are queued before the application starts, so that its
 * first requests meet them already. In each application the page is opened, closed with Escape and
 * opened again. The clock runs inside the page, which keeps the round trips of the driver out of
 * the figures.
 */
import type { Page } from "playwright-core";
import { removeFolders, startApplication } from "../test/bench/application.ts";
import { delay, startService } from "../test/bench/service.ts";
import { type Figure, rounded } from "./figures.ts";
import { untilEngineRests } from "./workbench.ts";

const ASKED_BY_THE_SHEET = ["/api/client/bootstrap", "/api/client/config", "/api/devices/register"];

/** How long the settings take to open on the Model page, with a service that answers and with one that never does. */
export async function run(): Promise<Figure[]> {
  const service = await startService();
  // The inner promise never settles, so whatever awaits it waits for good. Fifty are queued for
  // each path, so that repeated requests meet silence too.
  const silence = Array.from({ length: 50 }, () => delay(new Promise(() => undefined)));
  for (const pathname of ASKED_BY_THE_SHEET) service.next(pathname, ...silence);
  try {
    // The awaits in the array run in order, so the first application has stopped before the second
    // starts.
    return rounded([...(await measure("no service", {})), ...(await measure("silent service", service.env))]);
  } finally {
    await service.stop();
  }
}

async function measure(name: string, env: Record<string, string>): Promise<Figure[]> {
  const app = await startApplication({ env });
  try {
    await untilEngineRests(app);
    const first = await openModelPage(app.page);
    await app.page.keyboard.press("Escape");
    const again = await openModelPage(app.page);
    return [
      { name: `${name}: first opening of the settings, lists filled, ms (goal: under 150)`, value: first },
      { name: `${name}: opened again, ms`, value: again },
    ];
  } finally {
    await app.stop();
    removeFolders(app.folders);
  }
}

/** From the click to the end of the first frame that shows the providers. */
const openModelPage = (page: Page): Promise<number> =>
  page.locator(".setup-notice button").evaluate(async (button: HTMLElement) => {
    const from = performance.now();
    button.click();
    do {
      // Thrown inside the page, this rejects the evaluate call, and measure still stops its
      // application.
      if (performance.now() - from > 20_000) throw new Error("The providers were not listed.");
      await new Promise(requestAnimationFrame);
    } while (!document.querySelector("#modelCatalogProviderCustomButton")?.checkVisibility());
    // The frame callback runs before the frame is painted. Waiting for a timer's task lets the
    // rendering work of that frame count as well.
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - from;
  });
