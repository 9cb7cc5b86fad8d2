/** On a Mac the application outlives its window. */
const ENDS_WITH_WINDOW = !navigator.userAgent.includes("Mac OS X");

/** Closing the window ends the turns that run, so the browser asks first. */
export function askBeforeClosing(isAtWork: () => boolean): void {
  addEventListener("beforeunload", (event) => {
    if (ENDS_WITH_WINDOW && isAtWork()) event.preventDefault();
  });
}
