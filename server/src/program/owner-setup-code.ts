import { hash, randomInt, timingSafeEqual } from "node:crypto";

export interface OwnerSetupCodeOptions {
  ownerEmail: () => string | Promise<string>;
  log?: (line: string) => void;
  /** From 0 up to, not including, the bound. */
  randomIndex?: (bound: number) => number;
}

/** Whoever can read the server's own output is its owner. */
export interface OwnerSetupCode {
  /** Prints the first code. */
  announce(): void;
  /** The owner's address, once for each code. */
  redeem(code: string): Promise<string | undefined>;
}

/** Without the characters that are read for one another: 0 and O, 1, I and L. */
const ALPHABET = "23456789ABCDEFGHJKMNPQRSTUVWXYZ";
const GROUPS = 3;
const GROUP_LENGTH = 4;
const FAILURE_LIMIT = 5;

export function createOwnerSetupCode({
  ownerEmail,
  log = (line) => process.stderr.write(`${line}\n`),
  randomIndex = (bound) => randomInt(bound),
}: OwnerSetupCodeOptions): OwnerSetupCode {
  let current: string | undefined;
  let wrongTries = 0;

  const drawGroup = (): string =>
    Array.from({ length: GROUP_LENGTH }, () => ALPHABET.charAt(randomIndex(ALPHABET.length))).join("");

  const renew = (reason: string): void => {
    current = Array.from({ length: GROUPS }, drawGroup).join("-");
    wrongTries = 0;
    log(
      `[plenvaro] ${reason}主人设置码：${current}（打开工作台登录页，点「我是这台服务器的主人」输入它；用一次就作废，下一个会印在这里）`,
    );
  };

  return {
    announce() {
      if (current === undefined) renew("");
    },
    async redeem(code) {
      if (current === undefined) return undefined;
      if (timingSafeEqual(digestOf(code), digestOf(current))) {
        renew("上一个设置码已用掉。下次进门用新的");
        return ownerEmail();
      }
      wrongTries += 1;
      if (wrongTries >= FAILURE_LIMIT) renew(`连错 ${wrongTries} 次，旧码已作废。新的`);
      return undefined;
    },
  };
}

/** The same however the code was typed: in lower case, without dashes, or in a Chinese keyboard's wide letters. */
function digestOf(code: string): Buffer {
  return hash("sha256", code.normalize("NFKC").toUpperCase().replaceAll(/[\s-]/g, ""), "buffer");
}
