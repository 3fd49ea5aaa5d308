declare const brandName: unique symbol;

/** A string or number that the type checker keeps apart from others. At run time it is the bare value. */
export type Brand<T extends string | number, Name extends string> = T & { readonly [brandName]: Name };

/** The one way from a text into a branded id. It checks nothing. */
export function brandString<Id extends Brand<string, string>>(text: string): Id {
  return text as Id;
}

/** The one way from a number into a branded id. It checks nothing. */
export function brandNumber<Id extends Brand<number, string>>(value: number): Id {
  return value as Id;
}
