/*
 * Answers the desktop application's release check, telemetry and bug reports, keeping nothing of
 * what it receives. Both POST routes check the form of the request before the token, so a request
 * that is wrong in both ways gets 400 rather than 401. The sign-ins are asked at each request, so
 * a token counts from the moment they admit it.
 */
import type { SignIns } from '../account/sign-ins.js';
import {
  isRecord,
  type ServiceAnswer,
  type ServiceRequest,
  type ServiceRoute,
  textMember,
} from '../http/service-route.js';

/**
 * Four hours, or 14,400 seconds.
 */
const nextReleaseCheckSeconds = 4 * 60 * 60;
/**
 * Inclusive: 25 events pass and 26 are refused.
 */
const mostAnalyticsEvents = 25;

/** What the application tells of itself, and whether there is a newer one: never, unless a script says so. */
export function desktopApiRoutes(signIns: SignIns): ServiceRoute[] {
  return [
    {
      service: 'release-status',
      method: 'GET',
      path: '/v1/desktop/releases/status',
      answer: ({ url: { searchParams } }) => {
        const [currentVersion, channel] = [searchParams.get('currentVersion'), searchParams.get('channel')];
        // An empty parameter counts as a missing one.
        if (!currentVersion || !channel) return refusal(400, 'INVALID_ARGUMENT');
        const data = { status: 'up_to_date', currentVersion, channel, checkAfterSeconds: nextReleaseCheckSeconds };
        return { body: { success: true, data } };
      },
    },
    {
      service: 'telemetry',
      method: 'POST',
      path: '/log',
      answer: (request) => {
        const { body, headers } = request;
        // `every` holds for an empty list, so a report without events is complete. `did` only has
        // to be there; its value is not compared with anything.
        const complete = headers.platform === 'Desktop' && headers.did && Array.isArray(body) && body.every(isRecord);
        if (!complete || body.length > mostAnalyticsEvents) return refusal(400, 'INVALID_ARGUMENT');
        // `refuseStranger` gives undefined both without a token and with a valid one, and then the
        // success answer is used.
        return refuseStranger(request, signIns) ?? { body: { success: true } };
      },
    },
  ];
}

export function bugFeedbackRoute(signIns: SignIns): ServiceRoute {
  return {
    service: 'bug-feedback',
    method: 'POST',
    path: '/v1/desktop/bug-feedback',
    answer: (request) => {
      const reportId = textMember(request.body, 'reportId');
      if (!reportId || !request.headers.did) return refusal(400, 'INVALID_ARGUMENT');
      // The report's own id is sent back, and no new one is made.
      return refuseStranger(request, signIns) ?? { body: { success: true, data: { reportId } } };
    },
  };
}

/** Both come without an account too, but never with a token that does not hold. */
const refuseStranger = ({ headers }: ServiceRequest, signIns: SignIns): ServiceAnswer | undefined =>
  headers.authorization && !signIns.admits(headers.authorization) ? refusal(401, 'UNAUTHORIZED') : undefined;

const refusal = (status: number, code: string): ServiceAnswer => ({ status, body: { success: false, code } });
