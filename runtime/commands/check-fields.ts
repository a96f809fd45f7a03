import { type RuntimeCommand, runtimeCommands } from '../../shared/contracts/runtime-commands.js';
import { type RuntimeQuery, runtimeQueries } from '../../shared/contracts/runtime-queries.js';
import { type FieldTests, kindOf } from '../../shared/contracts/value-tests.js';

const fieldsOfCommands = new Map<string, FieldTests>(
  Object.entries(runtimeCommands).map(([type, { fields }]) => [type, fields]),
);
const fieldsOfQueries = new Map<string, FieldTests>(Object.entries(runtimeQueries));

/**
 * Checks the fields before a command touches anything. The host passes on what it does not look at, and a service that
 * gets no text where it expects one may have written half of its change by then. Limits are left to the services.
 */
export function checkCommandFields(command: RuntimeCommand): void {
  checkFields('command', command, fieldsOfCommands.get(command.type));
}

/** Some of the queries are records that a page has written. */
export function checkQueryFields(query: RuntimeQuery): void {
  checkFields('query', query, fieldsOfQueries.get(query.type));
}

function checkFields(what: 'command' | 'query', request: { type: string }, fields: FieldTests = {}): void {
  const values = request as Record<string, unknown>;
  const badField = Object.entries(fields).find(([name, test]) => !kindOf(test)(values[name]));
  if (badField) throw new Error(`The ${what} ${request.type} has no valid "${badField[0]}"`);
}
