import type { ReactNode } from 'react';
import '../../screens/upgrade/upgrade.css';
import { UpgradeFeedbackDialog } from '../../app/feedback/upgrade-feedback-dialog.js';

/** The upgrade window does not offer it while the host refuses reports. */
export default function UpgradeFeedback(): ReactNode {
  return (
    <main className="upgrade">
      <UpgradeFeedbackDialog failureText="Ambrel could not make a safe backup." />
    </main>
  );
}
