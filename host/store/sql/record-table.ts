import { fromBool, parseJson, toBool, toJson } from "./columns.ts";
import type { SqlDatabase, SqlInput, SqlParameters, SqlRow, SqlValue } from "./driver.ts";

/** How one field of a record is kept in its column. */
export type ColumnForm<T> = {
  /** The column's name, where it is not the field's name in snake_case. */
  column?: string;
  read(stored: SqlValue): T;
  write(value: T | undefined): SqlInput;
};

/** The value stands in its column as it is; absent is null. */
export const plain = "plain";

export const flag: ColumnForm<boolean> = { read: toBool, write: fromBool };

/** A JSON column; an absent value and damaged text both count as the fallback. */
export function json<T>(fallback: T, column?: string): ColumnForm<T> {
  const fallbackText = toJson(fallback);
  return {
    ...(column && { column }),
    // Each reader gets a fallback of its own: records are changed in place.
    read: (stored) => parseJson<T | undefined>(stored, undefined) ?? JSON.parse(fallbackText),
    write: (value) => (value === undefined ? fallbackText : toJson(value)),
  };
}

/** A plain column whose absent value is written as `value`. */
export function orElse<T extends SqlValue>(value: T): ColumnForm<T> {
  return { read: (stored) => stored as T, write: (given) => (given === undefined ? value : given) };
}

type Column = { field: string; column: string; form: ColumnForm<unknown> | undefined };

type Forms<R> = { [Field in keyof R]-?: typeof plain | ColumnForm<R[Field]> };

/** Converts between the rows of one table and the records of its store. */
export type RecordTable<R, Input = R> = {
  /** `INSERT` of every column; its parameters are those of `toParameters`. */
  readonly insertSql: string;
  /** Writes only these fields of one row; absent ones stay as they are. */
  update(db: SqlDatabase, id: string, fields: Partial<R>): void;
  /**
   * Writes the record's row, except for the fields to keep if it exists, and returns the fields that have
   * changed. The other columns, with their indexes and triggers, are left alone: they are most of the work.
   */
  write(db: SqlDatabase, record: Input, keep: readonly (keyof R)[]): Set<keyof R>;
  toParameters(record: Input): SqlInput[];
  readonly toRecord: (row: SqlRow) => R;
  /** The rows that the SQL after the table's name selects; for long lists, several times as fast as `toRecord`. */
  select(db: SqlDatabase, rest: string, ...parameters: SqlParameters): R[];
};

/** `Input` is what callers may hand in, when that leaves out fields which the forms fill. */
export function recordTable<R extends object, Input extends Partial<R> = R>(
  table: string,
  key: keyof R & string,
  forms: Forms<R>,
): RecordTable<R, Input> {
  const columns = Object.entries(
    forms as { [field: string]: typeof plain | ColumnForm<unknown> },
  ).map(([field, form]): Column => {
    const special = form === plain ? undefined : form;
    return { field, column: special?.column ?? snakeCase(field), form: special };
  });
  const columnOf = (field: keyof R) => columns.find((each) => each.field === field)!.column;
  const names = columns.map((each) => each.column).join(", ");
  const insertSql = `INSERT INTO ${table} (${names}) VALUES (${columns.map(() => "?").join(", ")})`;
  const recordOf = (values: SqlValue[]) => {
    const record: Record<string, unknown> = {};
    let at = 0;
    for (const { field, form } of columns) {
      const stored = values[at++]!;
      record[field] = form ? form.read(stored) : stored;
    }
    return record as R;
  };
  const set = (db: SqlDatabase, id: SqlInput, given: readonly Column[], record: object) => {
    if (given.length === 0) return;
    const changes = given.map(({ column }) => `${column} = ?`).join(", ");
    db.prepare(`UPDATE ${table} SET ${changes} WHERE ${columnOf(key)} = ?`).run(
      ...given.map((column) => parameterOf(column, record)),
      id,
    );
  };
  return {
    insertSql,
    update(db, id, fields) {
      const given = columns.filter(({ field }) => fields[field as keyof R] !== undefined);
      set(db, id, given, fields);
    },
    write(db, record, keep) {
      const id = (record as Partial<R>)[key] as string;
      const stored = db.prepare(`SELECT * FROM ${table} WHERE ${columnOf(key)} = ?`).get(id);
      const changed = columns.filter(
        (each) =>
          !stored ||
          (stored[each.column] !== (parameterOf(each, record) ?? null) &&
            !keep.includes(each.field as keyof R)),
      );
      if (stored) set(db, id, changed, record);
      else db.prepare(insertSql).run(...this.toParameters(record));
      return new Set(changed.map(({ field }) => field as keyof R));
    },
    toParameters: (record) => columns.map((column) => parameterOf(column, record)),
    toRecord: (row) => recordOf(columns.map(({ column }) => row[column]!)),
    select: (db, rest, ...parameters) =>
      db
        .prepare(`SELECT ${names} FROM ${table} ${rest}`)
        .values(...parameters)
        .map(recordOf),
  };
}

function parameterOf({ field, form }: Column, record: object): SqlInput {
  const value = (record as Record<string, unknown>)[field];
  return form ? form.write(value) : (value as SqlInput);
}

function snakeCase(field: string): string {
  return field.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}
