export type Locale = "zh" | "en";

/** Strings of the English table may differ from the Chinese ones; keys and parameters may not. */
type SameShape<Table> = {
  [Key in keyof Table]: Table[Key] extends string
    ? string
    : Table[Key] extends (...args: infer Args) => string
      ? (...args: Args) => string
      : SameShape<Table[Key]>;
};

export type MessagePair<Table> = Record<Locale, SameShape<Table>>;

/**
 * The texts of one module for the user. The Chinese table is the master. An entry is a text, a
 * function that returns one, or a group of entries.
 */
export function defineMessages<const Table extends object>(
  zh: Table,
  en: SameShape<Table>,
): MessagePair<Table> {
  return { zh: zh as SameShape<Table>, en };
}

let interfaceLocale: () => Locale = () => "zh";
let requestLocale: () => Locale | undefined = () => undefined;

/** Installs the interface's language; it is asked anew for every text. */
export function setLocaleResolver(resolver: () => Locale): void {
  interfaceLocale = resolver;
}

/** Installs what knows the language of the running request, if there is one. */
export function setRequestLocaleSource(source: () => Locale | undefined): void {
  requestLocale = source;
}

/** The language of the running request, else of the interface, else Chinese. */
export function currentLocale(): Locale {
  return requestLocale() ?? interfaceLocale();
}

/** The table in the current language. Read it when a text is needed, never keep it. */
export function messages<Table>(pair: Record<Locale, Table>): Table {
  return pair[currentLocale()];
}
