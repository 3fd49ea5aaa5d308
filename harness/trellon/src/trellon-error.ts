const messages = {
  INACTIVE_EFFECT: "cannot register an effect or a listener: the plugin it would belong to is disposed",
} as const;

export type TrellonErrorCode = keyof typeof messages;

/** A failure of the framework. Route on the code, never on the message. */
export class TrellonError extends Error {
  override readonly name = "TrellonError";
  readonly code: TrellonErrorCode;

  constructor(code: TrellonErrorCode, message: string = messages[code]) {
    super(message);
    this.code = code;
  }
}
