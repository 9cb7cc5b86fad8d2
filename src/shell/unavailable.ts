/** No window can be shown here. The message is a sentence for the user, who can do something about it. */
export class WindowUnavailableError extends Error {}
