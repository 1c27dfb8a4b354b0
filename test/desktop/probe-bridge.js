// A bridge script that passes its whole kit on to the page.
bridgeKit.publish('probe', bridgeKit);
