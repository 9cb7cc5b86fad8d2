export interface MailOnPage {
  readonly html: string;
  /** HTML of ours for what stands above it, which the styles of the mail don't reach. */
  readonly head: string;
  /** Styles of ours. The mail may change those that are not marked as important. */
  readonly look: string;
  /** Where the mail doesn't say how it runs. */
  readonly direction: string;
}

/** Into an empty page. Answers how many pictures of the mail lie in the internet, without those too small to be seen. */
export function showMail({ html, head, look, direction }: MailOnPage): number {
  const mail = new DOMParser().parseFromString(html, "text/html");
  // They could lead the page elsewhere, or tell a server's name.
  for (const element of mail.querySelectorAll(
    "script, link, base, meta, iframe, frame, object, embed, source",
  ))
    element.remove();
  const remote: HTMLImageElement[] = [];
  for (const image of mail.images) {
    image.removeAttribute("srcset");
    const address = image.getAttribute("src") ?? "";
    if (/^data:/i.test(address)) continue;
    if (/^(?:https?:)?\/\//i.test(address)) remote.push(image);
    // Without an address it shows what the mail says in its place.
    image.removeAttribute("src");
  }
  if (!mail.querySelector("[dir]")) mail.body.dir = direction;
  const style = mail.createElement("style");
  style.textContent = look;
  mail.head.prepend(style);
  document.documentElement.replaceWith(document.adoptNode(mail.documentElement));
  const top = document.createElement("div");
  document.body.before(top);
  top.attachShadow({ mode: "open" }).innerHTML = head;
  return remote.filter((image) => image.width > 2 || image.height > 2).length;
}

/** In pixels. */
export interface RoomForPictures {
  readonly width: number;
  readonly height: number;
  /** For one that the mail shows as large as it is, such as a photo. */
  readonly usualHeight: number;
}

/** Makes what is too large for its page smaller, and keeps what is said of a picture beside it. */
export async function fitPictures({ width, height, usualHeight }: RoomForPictures): Promise<void> {
  await Promise.all([...document.images].map((image) => image.decode().catch(() => undefined)));
  for (const image of document.images) {
    const box = image.getBoundingClientRect();
    if (!box.width || !box.height) continue;
    // The mail tells the size of a photo on its side, which is shown upright.
    const isTurned = (image.naturalWidth - image.naturalHeight) * (box.width - box.height) < 0;
    const shown = isTurned ? { width: box.height, height: box.width } : box;
    const isAsItIs = Math.abs(shown.width - image.naturalWidth) < 1;
    const scale = Math.min(width / shown.width, (isAsItIs ? usualHeight : height) / shown.height);
    if (scale >= 1 && !isTurned) continue;
    for (const [side, size] of Object.entries({ width: shown.width, height: shown.height })) {
      image.style.setProperty(side, `${size * Math.min(1, scale)}px`, "important");
      image.style.setProperty(`max-${side}`, "none", "important");
    }
    let block: Element | null = image;
    while (block && block !== document.body && !block.previousElementSibling) block = block.parentElement;
    let before = block === document.body ? null : block?.previousElementSibling;
    while (before instanceof HTMLElement && !before.matches("img") && !before.querySelector("img")) {
      before.style.breakAfter = "avoid";
      // Blank lines may stand between.
      before = before.textContent.trim() ? null : before.previousElementSibling;
    }
  }
}
