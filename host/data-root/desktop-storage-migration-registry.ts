import { MigrationRegistry } from '../../shared/compatibility/migration-registry.js';

/**
 * The upgrades that lead to the present storage layout. Those from layouts 1 to 4 are not built yet, so a plan for such data
 * cannot be made.
 */
export function createDesktopStorageMigrationRegistry(): MigrationRegistry {
  return new MigrationRegistry([]);
}
