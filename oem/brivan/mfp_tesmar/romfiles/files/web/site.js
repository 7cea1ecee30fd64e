// site.js: comforts. Every page works without them.
"use strict";

// Tabs, bookmarks and screen readers tell the pages apart by it.
document.title = `${document.querySelector("h1").textContent} - ${document.title}`;

const refreshMilliseconds = 2000;

// Replaces the status only when it has changed, so that a selection or a screen reader keeps its place.
async function refresh(live) {
  if (!document.hidden) {
    let fresh = null;
    try {
      const answer = await fetch(location.href, { signal: AbortSignal.timeout(5000) });
      fresh = new DOMParser().parseFromString(await answer.text(), "text/html").getElementById("live");
    } catch {
      // The notice below says so.
    }
    // Browsers without scripts and styles would show a text that stands in the page.
    const offline = document.getElementById("offline");
    offline.textContent = fresh ? "" : "The printer doesn't answer. These are the last values it gave.";
    offline.hidden = fresh !== null;
    if (fresh && fresh.innerHTML !== live.innerHTML) live.replaceChildren(...fresh.childNodes);
  }
  setTimeout(refresh, refreshMilliseconds, live);
}

const live = document.getElementById("live");
if (live) setTimeout(refresh, refreshMilliseconds, live);

const method = document.getElementById("OID_NETWORK_IPV4_CONFIG_METHOD");
if (method) {
  const manual = "1";
  const follow = () => (document.getElementById("manual").disabled = method.value !== manual);
  method.addEventListener("change", follow);
  follow();
}

// The books count a text's bytes, trimmed. What they refuse would have to be typed again.
for (const input of document.querySelectorAll("details [maxlength]")) {
  input.addEventListener("input", () => {
    const isTooLong = new TextEncoder().encode(input.value.trim()).length > input.maxLength;
    input.setCustomValidity(isTooLong ? "This is too long for the printer." : "");
  });
}

for (const button of document.querySelectorAll("[data-confirm]")) {
  button.addEventListener("click", (event) => {
    if (!confirm(button.dataset.confirm)) event.preventDefault();
  });
}
