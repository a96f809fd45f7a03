import { existsSync } from 'node:fs';
import { isRuntimeErrorCode } from '../../../shared/failures/agent-error-category.js';
import { DomainError } from '../../kernel/domain-error.js';

/** Refusals of the machine, for which there are words. */
const machineFailures =
  /^(?:EACCES|EPERM|EROFS|ENOSPC|EDQUOT|EIO|EMFILE|ENFILE|EBUSY|SQLITE_(?:FULL|IOERR|BUSY|LOCKED|READONLY|NOMEM))/;

/** Whatever else goes wrong while the project of a folder is opened lies in the folder, and the user is told so. */
export function readingProjectFolder<T>(path: string, open: () => T): T {
  try {
    return open();
  } catch (error) {
    const { code, message } = error as { code?: unknown; message?: unknown };
    const hasWords = (error instanceof DomainError && isRuntimeErrorCode(code)) || machineFailures.test(String(code));
    if (hasWords || !existsSync(path)) throw error;
    throw new DomainError('project_folder_unreadable', String(message), undefined, { cause: error });
  }
}
