import { client } from "../base/index.ts";

/** Shows the application's icon in its logos and as the page's own. */
export async function bindAppIcons(): Promise<void> {
  const url = await client.getAppIconUrl();
  if (typeof url !== "string" || !url) {
    console.warn("[app-icon] no runtime icon URL");
    return;
  }
  for (const logo of document.querySelectorAll<HTMLImageElement>("img.app-logo")) {
    logo.addEventListener("error", () => console.warn("[app-icon] failed to render logo"), { once: true });
    logo.src = url;
  }
  document.querySelector('link[rel~="icon"]')?.setAttribute("href", url);
}
